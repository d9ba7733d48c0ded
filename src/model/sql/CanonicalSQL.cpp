/*
 * Brings column types and default expressions to one spelling, so that different ways of writing
 * the same thing come out as equal texts. A type is first looked up in the table of its ORM; if it
 * is not there, it is taken for SQL and goes through the synonyms of the dialect. Defaults are
 * stripped of casts, quotes and case before their own lookup. The tables are only read once they
 * are built.
 */
#include "model/sql/CanonicalSQL.h"

#include <QHash>
#include <QRegularExpression>

namespace {

using Table = QHash<QString, QString>;

// Stands in where no table fits: lookups in it find nothing, so callers need no special case.
const Table noTable;

const Table &typeSynonyms(DatabaseType dialect)
{
    // Keys must be in lower case, as `canonicalSQLType` lowers the text before it looks. A result
    // is not looked up again, so each value must be the final spelling.
    static const Table postgreSQLTypeSynonyms {
        { "character varying", "varchar" },
        { "character", "char" },
        { "int4", "integer" },
        { "int", "integer" },
        { "int8", "bigint" },
        { "int2", "smallint" },
        { "float8", "double precision" },
        { "float4", "real" },
        { "bool", "boolean" },
        { "timestamptz", "timestamp with time zone" },
        { "timestamp without time zone", "timestamp" },
        { "serial", "integer" },
        { "bigserial", "bigint" },
        { "smallserial", "smallint" },
    };
    // Only the size 1 makes a boolean: "tinyint(4)" is found neither whole nor as "tinyint" and
    // stays as it is.
    static const Table mySQLTypeSynonyms { { "tinyint(1)", "boolean" }, { "int", "integer" } };
    if (dialect == DatabaseType::postgresql)
        return postgreSQLTypeSynonyms;
    return dialect == DatabaseType::mysql ? mySQLTypeSynonyms : noTable;
}

const Table &fieldTypes(const QString &orm, DatabaseType dialect)
{
    // In the ORM tables the case of the keys counts. `sqlType` returns the values without passing
    // them through the synonyms, so they must already be in the spelling that `canonicalSQLType`
    // gives.
    static const Table prismaPostgreSQLTypes {
        { "String", "text" },
        { "Int", "integer" },
        { "BigInt", "bigint" },
        { "Float", "double precision" },
        { "Decimal", "decimal(65,30)" },
        { "Boolean", "boolean" },
        { "DateTime", "timestamp(3)" },
        { "Json", "jsonb" },
        { "Bytes", "bytea" },
    };
    // The same field differs by dialect: "String" is "varchar(191)" here but "text" for
    // PostgreSQL.
    static const Table prismaMySQLTypes {
        { "String", "varchar(191)" },    { "Int", "integer" },     { "BigInt", "bigint" },        { "Float", "double" },
        { "Decimal", "decimal(65,30)" }, { "Boolean", "boolean" }, { "DateTime", "datetime(3)" }, { "Json", "json" },
        { "Bytes", "longblob" },
    };
    static const Table railsColumnTypes {
        { "string", "varchar" }, { "text", "text" },       { "integer", "integer" }, { "bigint", "bigint" },
        { "float", "float" },    { "decimal", "decimal" }, { "boolean", "boolean" }, { "datetime", "timestamp" },
        { "date", "date" },      { "time", "time" },       { "binary", "bytea" },
    };
    static const Table djangoFieldTypes {
        { "AutoField", "integer" },
        { "BigAutoField", "bigint" },
        { "SmallAutoField", "smallint" },
        { "CharField", "varchar" },
        { "TextField", "text" },
        { "IntegerField", "integer" },
        { "BigIntegerField", "bigint" },
        { "SmallIntegerField", "smallint" },
        { "PositiveIntegerField", "integer" },
        { "PositiveBigIntegerField", "bigint" },
        { "PositiveSmallIntegerField", "smallint" },
        { "FloatField", "double precision" },
        { "DecimalField", "numeric" },
        { "BooleanField", "boolean" },
        { "DateTimeField", "timestamp with time zone" },
        { "DateField", "date" },
        { "TimeField", "time" },
        { "DurationField", "interval" },
        { "BinaryField", "bytea" },
        { "JSONField", "jsonb" },
        { "UUIDField", "uuid" },
        { "SlugField", "varchar(50)" },
        { "EmailField", "varchar(254)" },
        { "URLField", "varchar(200)" },
        { "FileField", "varchar(100)" },
        { "ImageField", "varchar(100)" },
        { "GenericIPAddressField", "inet" },
        { "ForeignKey", "integer" },
    };
    // Rails and Django have one table for all dialects; Prisma has one each for PostgreSQL and
    // MySQL and finds nothing for others.
    if (orm == u"Rails")
        return railsColumnTypes;
    if (orm == u"Django")
        return djangoFieldTypes;
    if (orm == u"Prisma" && dialect == DatabaseType::postgresql)
        return prismaPostgreSQLTypes;
    return orm == u"Prisma" && dialect == DatabaseType::mysql ? prismaMySQLTypes : noTable;
}

}

QString canonicalSQLType(const QString &type, DatabaseType dialect)
{
    // Matches a single number at the end only, so "numeric(10,2)" is not taken apart.
    static const QRegularExpression trailingSize(R"(\(\d+\)$)");
    const Table &synonyms = typeSynonyms(dialect);
    const QString text = type.toLower().trimmed();
    // The whole text goes first, or "tinyint(1)" would lose the size that makes it a boolean.
    if (const auto found = synonyms.find(text); found != synonyms.end())
        return *found;
    if (const auto size = trailingSize.match(text); size.hasMatch()) {
        // "character varying (255)" is looked up as "character varying", without the space before
        // the parenthesis, and becomes "varchar(255)".
        if (const auto found = synonyms.find(text.first(size.capturedStart()).trimmed()); found != synonyms.end())
            return *found + size.captured();
    }
    return text;
}

std::optional<QString> knownSQLType(const QString &ormType, const QString &orm, DatabaseType dialect)
{
    const Table &types = fieldTypes(orm, dialect);
    // Arguments are dropped for the lookup and do not come back: "CharField(100)" gives plain
    // "varchar".
    const auto found = types.find(ormType.endsWith(')') ? ormType.section('(', 0, 0) : ormType);
    return found == types.end() ? std::nullopt : std::optional(*found);
}

QString sqlType(const QString &ormType, const QString &orm, DatabaseType dialect)
{
    // With Rails on PostgreSQL, "string" becomes "varchar" by the ORM's table, while "timestamptz"
    // is missing there and becomes "timestamp with time zone" by the synonyms.
    const auto known = knownSQLType(ormType, orm, dialect);
    return known ? *known : canonicalSQLType(ormType, dialect);
}

std::optional<QString> canonicalDefaultExpression(const std::optional<QString> &expression)
{
    // Keys are written as the cleaning below leaves a text: lower case, no quotes, no cast. The
    // column's type is not known here, so a numeric default of 1 becomes "true" as well.
    static const Table synonyms {
        { "uuid()", "uuid" },
        { "gen_random_uuid()", "uuid" },
        { "uuid_generate_v4()", "uuid" },
        { "[]", "empty_array" },
        { "{}", "empty_array" },
        { "array", "empty_array" },
        { "autoincrement()", "autoincrement" },
        { "now", "current_timestamp" },
        { "now()", "current_timestamp" },
        { "transaction_timestamp()", "current_timestamp" },
        { "localtime", "current_time" },
        { "cuid()", "cuid" },
        { "t", "true" },
        { "1", "true" },
        { "f", "false" },
        { "0", "false" },
    };
    // What PostgreSQL before version 10 and TypeORM make of "current_date" and its like.
    static const QRegularExpression castOfNow(R"(^\('now'::text\)::(\w+(\(\d\))?).*)");
    if (!expression)
        return std::nullopt;
    // "('now'::text)::date" becomes "current_date", and "('now'::text)::timestamp(6) with time
    // zone" becomes "current_timestamp(6)". This must come before the cut at "::", which would
    // leave only "('now'".
    QString text = expression->trimmed().replace(castOfNow, "current_\\1");
    // "'active'::character varying" is cut to "'active'". A "::" with nothing behind it stays.
    if (const qsizetype cast = text.indexOf(u"::"); cast >= 0 && cast + 2 < text.size())
        text.truncate(cast);
    // Quotes go wherever they stand, so 'Active' in quotes and a bare active end as the same text.
    text = text.remove('\'').remove('"').trimmed().toLower();

    if (text.startsWith(u"array["))
        return "empty_array";
    // "nextval('users_id_seq'::regclass)" arrives as "nextval(users_id_seq", since the cut also
    // took the closing parenthesis; hence only the start is compared.
    if (text.startsWith(u"nextval("))
        return "autoincrement";
    // Says that the database makes the value but not how, so it counts as no known default. With
    // an argument it is kept as text.
    if (text == u"dbgenerated" || text == u"dbgenerated()")
        return std::nullopt;
    // An expression without a synonym comes back in its cleaned form.
    return synonyms.value(text, text);
}

const QSet<QString> &clientGeneratedDefaultFunctions()
{
    // Bare names in lower case: "uuid" is in the set, "uuid()" is not.
    static const QSet<QString> functions { "uuid", "cuid", "nanoid", "ulid" };
    return functions;
}
