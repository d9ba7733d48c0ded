#include "drift/check/eloquent/ColumnMethods.h"

#include "model/sql/CanonicalSQL.h"

namespace eloquent {

namespace {

struct Types {
    QString postgreSQL;
    QString mySQL = postgreSQL;
    QString other = postgreSQL;
};

const QHash<QString, Types> &typesByMethod()
{
    static const QHash<QString, Types> types {
        { "id", { "bigint", "bigint unsigned" } },
        { "bigincrements", { "bigint", "bigint unsigned" } },
        { "foreignid", { "bigint", "bigint unsigned" } },
        { "foreignidfor", { unknownType } },
        { "increments", { "integer", "int unsigned" } },
        { "integerincrements", { "integer", "int unsigned" } },
        { "tinyincrements", { "smallint", "tinyint unsigned" } },
        { "smallincrements", { "smallint", "smallint unsigned" } },
        { "mediumincrements", { "integer", "mediumint unsigned" } },
        { "biginteger", { "bigint" } },
        { "unsignedbiginteger", { "bigint", "bigint unsigned" } },
        { "integer", { "integer" } },
        { "unsignedinteger", { "integer", "int unsigned" } },
        { "smallinteger", { "smallint" } },
        { "unsignedsmallinteger", { "smallint", "smallint unsigned" } },
        { "tinyinteger", { "tinyint" } },
        { "unsignedtinyinteger", { "smallint", "tinyint unsigned" } },
        { "mediuminteger", { "mediumint" } },
        { "unsignedmediuminteger", { "integer", "mediumint unsigned" } },
        { "uuidprimary", { "uuid" } },
        { "foreignuuid", { "uuid" } },
        { "ulid", { "char(26)" } },
        { "foreignulid", { "char(26)" } },
        { "tinytext", { "varchar(255)", "tinytext", "tinytext" } },
        { "mediumtext", { "text", "mediumtext", "mediumtext" } },
        { "longtext", { "text", "longtext", "longtext" } },
        { "boolean", { "boolean", "tinyint(1)" } },
        { "binary", { "bytea", "blob", "blob" } },
        { "datetime", { "timestamp", "datetime" } },
        { "datetimetz", { "timestamp with time zone", "datetime", "timestamp" } },
        { "timetz", { "time with time zone", "time", "time" } },
        { "timestamptz", { "timestamp with time zone" } },
        { "float", { "real", "float", "float" } },
        { "unsignedfloat", { "real", "float", "float" } },
        { "double", { "double precision", "double", "double" } },
        { "unsigneddouble", { "double precision", "double", "double" } },
        { "ipaddress", { "inet", "varchar(45)", "varchar(45)" } },
        { "macaddress", { "macaddr", "varchar(17)", "varchar(17)" } },
        { "enum", { "varchar(255)", "enum" } },
        { "set", { "varchar(255)", "set" } },
        { "rawcolumn", { unknownType } },
    };
    return types;
}

}

QString columnType(const CallChain &chain, DatabaseType dialect)
{
    static const QStringList shapes { "point",           "linestring",   "polygon",           "multipoint",
                                      "multilinestring", "multipolygon", "geometrycollection" };
    const auto &[method, arguments, text] = chain.head();
    const auto size = [&](qsizetype index, QStringView name, const char *otherwise) {
        return numberValue(arguments.at(index, name)).value_or(otherwise);
    };
    // Longer ones become a text, of a size that depends on the character set.
    constexpr int longestString = 16383;
    if (method == u"string" && dialect == DatabaseType::mysql && size(1, u"length", "255").toInt() > longestString)
        return unknownType;
    if (method == u"string" || method == u"char")
        return (method == u"char" ? "char(" : "varchar(") + size(1, u"length", "255") + ')';
    if (method == u"decimal" || method == u"unsigneddecimal")
        return "decimal(" + size(1, u"total", "8") + ',' + size(2, u"places", "2") + ')';
    if (dialect == DatabaseType::postgresql && shapes.contains(method))
        return "geometry";
    if (dialect == DatabaseType::mysql && (method == u"geometry" || method == u"geography"))
        return stringValue(arguments.at(1, u"subtype")).value_or("geometry").toLower();

    const auto &types = typesByMethod();
    const auto found
        = types.find(chain.modifier(u"unsigned") && types.contains("unsigned" + method) ? "unsigned" + method : method);
    static const QStringList typesOfTheirName { "text", "json", "jsonb",    "date",      "time",   "timestamp",
                                                "uuid", "year", "geometry", "geography", "vector", "tsvector" };
    if (found == types.end() && !typesOfTheirName.contains(method) && !shapes.contains(method))
        throw Unknowable("the call " + text.toString());
    if (found == types.end())
        return canonicalSQLType(method, dialect);
    if (dialect == DatabaseType::postgresql)
        return found->postgreSQL;
    return dialect == DatabaseType::mysql ? found->mySQL : found->other;
}

bool declaresOwnKey(const CallChain &chain)
{
    const MethodCall &head = chain.head();
    return head.name == u"id" || head.name == u"uuidprimary" || head.name.endsWith(u"increments")
        || chain.flag(u"autoincrement") == true
        || (head.name.endsWith(u"integer") && sourceText(head.arguments.at(1, u"autoIncrement")) == u"true");
}

std::optional<QString> columnDefault(SourceTokens value, const Evaluator &evaluator)
{
    if (value.empty())
        return "true"; // `default()` is short for it
    const QString word = sourceText(value).toString().toLower();
    if (word == u"null")
        return std::nullopt;
    if (word == u"true" || word == u"false")
        return word;
    if (const auto number = numberValue(value))
        return canonicalDefaultExpression(number);

    const bool isExpression = value.size() > 2 && value.back().isGroup('(')
        && (value[value.size() - 2].is(u"raw") || (value[0].is(u"new") && value[1].text.endsWith(u"Expression")));
    const auto text = evaluator.text(isExpression ? SourceTokens(value.back().children) : value);
    return text ? canonicalDefaultExpression(text) : unknownDefault;
}

}
