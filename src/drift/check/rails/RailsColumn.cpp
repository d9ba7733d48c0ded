#include "drift/check/rails/RailsColumn.h"

#include "model/sql/CanonicalSQL.h"

#include <QRegularExpression>

namespace {

QString integerType(int bytes, DatabaseType dialect)
{
    if (dialect == DatabaseType::mysql && (bytes == 1 || bytes == 3))
        return bytes == 1 ? "tinyint" : "mediumint";
    return bytes <= 2 ? "smallint" : bytes <= 4 ? "integer" : "bigint";
}

/// Rails has such a type by itself. Another is the project's own or a package's, and the dump does not tell what it is
/// on that server: `t.uuid` may be a blob.
bool isOwnType(const QString &type, DatabaseType dialect)
{
    static const QStringList everywhere { "string", "text",     "integer",   "bigint", "float", "decimal", "numeric",
                                          "binary", "datetime", "timestamp", "time",   "date",  "boolean", "json" };
    return dialect == DatabaseType::postgresql || everywhere.contains(type);
}

QString dataType(const QString &type, const SourceArguments &options, DatabaseType dialect)
{
    if (type == u"enum")
        return unknownType;
    const auto limit = numberValue(options[u"limit"]), precision = numberValue(options[u"precision"]);
    if (type == u"integer" && limit)
        return integerType(limit->toInt(), dialect);

    const QString mapped = sqlType(type == u"bit_varying" ? "bit varying" : type, "Rails", dialect);
    if ((type == u"string" || type == u"binary") && limit)
        return mapped + '(' + *limit + ')';
    if ((type == u"decimal" || type == u"numeric") && precision) {
        const auto scale = numberValue(options[u"scale"]);
        return mapped + '(' + *precision + (scale ? ',' + *scale : "") + ')';
    }
    // The types that the PostGIS adapter names after their shapes.
    static const QRegularExpression spatial("^(st_|multi_|line_string$|geometry_collection$)");
    return mapped.contains(spatial) ? "geometry" : mapped;
}

/// A Ruby literal as JSON, or with `listBrackets` "{}" as one of PostgreSQL's arrays; either without quotes.
QString literalText(SourceTokens tokens, QStringView listBrackets)
{
    QString text;
    for (const SourceToken &token : tokens) {
        if (token.isGroup('['))
            text += listBrackets[0] + literalText(token.children, listBrackets) + listBrackets[1];
        else if (token.isGroup('{'))
            text += '{' + literalText(token.children, listBrackets) + '}';
        else if (token.kind == SourceToken::Kind::string)
            text += token.value;
        else
            text += token.is(u"=>") ? u":" : token.is(u"nil") ? u"null" : token.text;
    }
    return text;
}

std::optional<QString> defaultValue(const QString &type, const SourceArguments &options, DatabaseType dialect)
{
    const SourceTokens tokens = options[u"default"];
    if (tokens.empty() || tokens[0].is(u"nil"))
        return std::nullopt;
    if (startsWith(tokens, { u"->", u"{" })) {
        // Rails has the server spell an interval as 'P1D', which nobody else sees.
        const QString expression = stringValue(tokens[1].children).value_or(unknownDefault);
        return expression.contains(u"'::interval") ? unknownDefault : expression;
    }

    // Rails writes values of these types in a form of its own.
    static const QStringList rewritten { "interval", "binary", "hstore", "money", "point", "bit", "timestamptz" };
    const bool isArray = options.is(u"array", u"true");
    const bool isSQLite = dialect == DatabaseType::sqlite;
    if (rewritten.contains(type) || type.endsWith(u"range") || (isArray && type == u"boolean")
        || (isSQLite && type == u"json"))
        return unknownDefault;
    const QString text = literalText(tokens, isArray ? u"{}" : u"[]");
    // A time comes with a made-up day, which only SQLite stores.
    return type == u"time" && !isSQLite ? text.section(' ', -1) : text;
}

}

std::optional<QString> rubyName(SourceTokens tokens)
{
    if (tokens.size() == 2 && tokens[0].is(u":"))
        return tokens[1].isWord() ? tokens[1].text.toString() : stringValue(tokens.subspan(1));
    return stringValue(tokens);
}

ColumnDefinition railsColumn(const QString &name, QString type, const SourceArguments &options, DatabaseType dialect)
{
    const bool isSQL = type == u"column", isComputed = type == u"virtual";
    if (isSQL || isComputed)
        type = rubyName(options.at(1, u"type")).value_or(unknownType);
    const QString written = isSQL || isOwnType(type, dialect) ? dataType(type, options, dialect) : unknownType;
    return { .name = name,
             .dataType = written + (options.is(u"array", u"true") ? "[]" : ""),
             .isNullable = !options.is(u"null", u"false"),
             // Some catalogs report the expression here.
             .defaultValue = isComputed ? std::optional(unknownDefault)
                                        : canonicalDefaultExpression(defaultValue(type, options, dialect)) };
}
