#include "drift/check/compare/ColumnTypes.h"

#include "model/sql/CanonicalSQL.h"

#include <QHash>

namespace {

/// Gives each name the first of its group.
using TypeGroups = QHash<QString, QString>;

TypeGroups grouped(std::initializer_list<QString> groups)
{
    TypeGroups table;
    for (const QString &group : groups) {
        const QStringList names = group.split(", ");
        for (const QString &name : names)
            table.insert(name, names.first());
    }
    return table;
}

const TypeGroups &postgreSQLSpellings()
{
    static const TypeGroups groups = grouped(
        { "numeric, decimal", "time, time without time zone", "time with time zone, timetz", "bit varying, varbit" });
    return groups;
}

const TypeGroups &relatedTypes(DatabaseType databaseType)
{
    static const QString texts = "text, tinytext, mediumtext, longtext, json, jsonb";
    static const QString bytes = "blob, tinyblob, mediumblob, longblob, bytea, binary, varbinary";
    static const QString moments
        = "datetime, timestamp, timestamptz, timestamp with time zone, timestamp without time zone";
    static const QString times = "time, timetz, time with time zone, time without time zone";
    static const QString fractions = "float, double, double precision, real";

    static const TypeGroups postgreSQL = grouped(
        { "timestamp, datetime", fractions, "smallint, tinyint", "integer, mediumint, year", "geometry, geography" });
    static const TypeGroups mySQL = grouped({ "boolean, bool, tinyint", "decimal, numeric", fractions, moments, times,
                                              texts, bytes, "char, varchar, uuid, inet", "bigint, interval" });
    static const TypeGroups sqlite
        = grouped({ "integer, int, int2, int4, int8, tinyint, smallint, mediumint, bigint, big int, boolean, bool, "
                    "interval, year",
                    fractions + ", decimal, numeric",
                    texts + ", char, character, varchar, character varying, nchar, nvarchar, clob, uuid, inet, enum",
                    bytes, moments, times });
    if (databaseType == DatabaseType::postgresql)
        return postgreSQL;
    return databaseType == DatabaseType::mysql ? mySQL : sqlite;
}

struct TypeParts {
    TypeParts(QString type, DatabaseType databaseType)
    {
        const qsizetype opening = type.indexOf('(');
        if (const qsizetype closing = type.lastIndexOf(')'); opening >= 0 && closing > opening) {
            size = type.sliced(opening + 1, closing - opening - 1).remove(' ');
            type.replace(opening, closing - opening + 1, " ");
        }
        // The server keeps neither the number of dimensions nor their lengths.
        isArray = type.endsWith(']');
        name = canonicalSQLType(type.section('[', 0, 0).remove("unsigned").simplified(), databaseType);
        if (databaseType == DatabaseType::postgresql)
            name = postgreSQLSpellings().value(name, name);
        if (name == u"numeric" && !size.isEmpty() && !size.contains(','))
            size += ",0";
        if (size.isEmpty() && (name == u"char" || name == u"bit"))
            size = "1";
    }

    bool operator==(const TypeParts &) const = default;

    QString name;
    QString size;
    bool isArray = false;
};

}

bool typesAgree(const QString &declared, const QString &live, DatabaseType databaseType, bool isStrict)
{
    if (declared == live)
        return true;
    if (isStrict && (declared.contains('"') || live.contains('"')))
        return false;

    const TypeParts one(declared.toLower().trimmed(), databaseType), other(live.toLower().trimmed(), databaseType);
    if ((one.isArray && other.name == u"array") || (other.isArray && one.name == u"array"))
        return true;
    if (isStrict)
        return one == other;

    const auto isUnknown = [](const TypeParts &type, const TypeParts &partner) {
        return type.name == unknownType && (!type.isArray || partner.isArray);
    };
    const auto group = [databaseType](const TypeParts &type) {
        // The type of an extension comes with its schema when that is off the search path.
        const QString name = type.name.section('.', -1).remove('"');
        return relatedTypes(databaseType).value(name, name);
    };
    return isUnknown(one, other) || isUnknown(other, one)
        || (one.isArray == other.isArray && group(one) == group(other));
}
