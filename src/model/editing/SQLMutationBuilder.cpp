#include "model/editing/SQLMutationBuilder.h"

#include "platform/text/NumberText.h"

#include <QCryptographicHash>
#include <QRegularExpression>
#include <cmath>

namespace {

using Kind = DatabaseValue::Kind;

QString enclosed(QString text, QChar quote) { return quote + text.replace(quote, QString(2, quote)) + quote; }

QString hexText(const DatabaseValue &bytes) { return QString::fromLatin1(bytes.asData().toHex()); }

MutationError cannotStore(DatabaseType type, const DatabaseValue &value)
{
    return MutationError(displayName(type) + " cannot store the value " + value.description() + '.');
}

/// Only in E'…' does a backslash mean the same whatever standard_conforming_strings says. A NUL would cut the
/// statement short; as an escape the server refuses it.
QString postgreSQLText(QString text)
{
    if (!text.contains('\\') && !text.contains(QChar::Null))
        return enclosed(std::move(text), '\'');
    return 'E' + enclosed(text.replace('\\', "\\\\").replace(QChar::Null, "\\000"), '\'');
}

QString postgreSQLLiteral(const DatabaseValue &value, const QString &columnType)
{
    switch (value.kind()) {
    case Kind::null:
    case Kind::integer: return value.description();
    // A bare -0 is an integer or a numeric, which have but one zero.
    case Kind::decimal: return value.asText() == "-0" ? "'-0'" : value.asText();
    case Kind::double_:
        if (std::isinf(value.asDouble()))
            return value.asDouble() < 0 ? "'-Infinity'" : "'Infinity'";
        if (value.asDouble() == 0 && std::signbit(value.asDouble()))
            return "'-0'";
        return std::isnan(value.asDouble()) ? "'NaN'" : value.description();
    case Kind::boolean: return value.asBoolean() ? "TRUE" : "FALSE";
    case Kind::data: return postgreSQLText("\\x" + hexText(value));
    case Kind::json:
        // On the way through jsonb, a text for any other column would lose its order and its repeated keys.
        return postgreSQLText(value.asText()) + (columnType.isEmpty() || columnType == "jsonb" ? "::jsonb" : "");
    default: return postgreSQLText(value.description());
    }
}

/// Under NO_BACKSLASH_ESCAPES a doubled backslash stays two, and the REPLACE makes it one. Otherwise it changes nothing.
QString mySQLText(QString text)
{
    const QString quoted = enclosed(text.replace('\\', "\\\\"), '\'');
    return quoted.contains('\\') ? "REPLACE(" + quoted + R"(, '\\', LEFT('\\', 1)))" : quoted;
}

/// With an exponent MySQL compares as floating point, and the DECIMAL key 1e+19 would find its neighbours too. So
/// what a DECIMAL can hold is written out.
QString mySQLNumber(double number)
{
    constexpr int mostDigits = 65;
    constexpr int mostDecimals = 30;
    const QStringList parts = doubleText(std::abs(number)).split('e');
    if (parts.size() == 1)
        return doubleText(number);
    const QString digits = QString(parts[0]).remove('.');
    const int digitsBeforePoint = parts[1].toInt() + 1;
    if (digitsBeforePoint > mostDigits || digits.size() - digitsBeforePoint > mostDecimals)
        return doubleText(number);
    const QString sign = number < 0 ? "-" : "";
    return digitsBeforePoint > 0 ? sign + digits.leftJustified(digitsBeforePoint, '0')
                                 : sign + "0." + QString(-digitsBeforePoint, '0') + digits;
}

QString mySQLLiteral(const DatabaseValue &value)
{
    switch (value.kind()) {
    case Kind::null:
    case Kind::integer:
    case Kind::decimal: return value.description();
    case Kind::double_:
        if (!std::isfinite(value.asDouble()))
            throw cannotStore(DatabaseType::mysql, value);
        return mySQLNumber(value.asDouble());
    case Kind::boolean: return value.asBoolean() ? "1" : "0";
    case Kind::date: {
        const CivilTime time = toCivilTime(value.asDate());
        return QString::asprintf("'%04d-%02d-%02d %02d:%02d:%02d.%06d'", time.year, time.month, time.day, time.hour,
                                 time.minute, time.second, time.microsecond);
    }
    case Kind::data: return "x'" + hexText(value) + '\'';
    case Kind::json: return "CAST(" + mySQLText(value.asText()) + " AS JSON)";
    default: return mySQLText(value.asText());
    }
}

QString sqliteText(const QString &text)
{
    QString quoted = enclosed(text, '\'');
    return text.contains(QChar::Null) ? '(' + quoted.replace(QChar::Null, "' || char(0) || '") + ')' : quoted;
}

QString sqliteLiteral(const DatabaseValue &value)
{
    switch (value.kind()) {
    case Kind::null:
    case Kind::integer:
    case Kind::decimal: return value.description();
    case Kind::double_:
        if (std::isnan(value.asDouble()))
            throw cannotStore(DatabaseType::sqlite, value);
        if (std::isinf(value.asDouble()))
            return value.asDouble() < 0 ? "-9e999" : "9e999";
        return value.description();
    case Kind::boolean: return value.asBoolean() ? "1" : "0";
    case Kind::data: return "x'" + hexText(value) + '\'';
    default: return sqliteText(value.description());
    }
}

QString typeOf(const TableInfo &table, const QString &column)
{
    const ColumnDefinition *definition = table.column(column);
    return definition ? definition->dataType : QString();
}

}

QString SQLMutationBuilder::quoteIdentifier(const QString &name) const
{
    if (m_databaseType == DatabaseType::mongodb)
        return name;
    return enclosed(name, m_databaseType == DatabaseType::mysql ? '`' : '"');
}

QString SQLMutationBuilder::qualifiedTableName(const QString &schema, const QString &name) const
{
    return quoteIdentifier(schema) + '.' + quoteIdentifier(name);
}

QString SQLMutationBuilder::literal(const DatabaseValue &value, const QString &columnType) const
{
    if (m_databaseType == DatabaseType::postgresql)
        return postgreSQLLiteral(value, columnType);
    if (m_databaseType == DatabaseType::mysql)
        return mySQLLiteral(value);
    if (m_databaseType == DatabaseType::mongodb && (value.kind() == Kind::json || value.kind() == Kind::data))
        throw MutationError("This value cannot be written as SQL for MongoDB.");
    return sqliteLiteral(value);
}

QString SQLMutationBuilder::insertStatement(const TableInfo &table, const QList<ColumnValue> &values) const
{
    if (values.isEmpty() && m_databaseType == DatabaseType::mongodb)
        throw MutationError("A row without values cannot be added.");
    const QString start = "INSERT INTO " + qualifiedTableName(table.schema, table.name);
    if (values.isEmpty() && m_databaseType != DatabaseType::mysql)
        return start + " DEFAULT VALUES";
    QStringList names, literals;
    for (const auto &[column, value] : values) {
        names.append(quoteIdentifier(column));
        literals.append(literal(value, typeOf(table, column)));
    }
    return start + " (" + names.join(", ") + ") VALUES (" + literals.join(", ") + ')';
}

QString SQLMutationBuilder::updateStatement(const TableInfo &table, const QList<ColumnValue> &values,
                                            const QList<ColumnValue> &key) const
{
    if (values.isEmpty())
        throw MutationError("There is no change to save.");
    QStringList assignments;
    for (const auto &[column, value] : values)
        assignments.append(quoteIdentifier(column) + " = " + literal(value, typeOf(table, column)));
    return "UPDATE " + qualifiedTableName(table.schema, table.name) + " SET " + assignments.join(", ") + " WHERE "
        + keyCondition(table, key);
}

QString SQLMutationBuilder::deleteStatement(const TableInfo &table, const QList<ColumnValue> &key) const
{
    return "DELETE FROM " + qualifiedTableName(table.schema, table.name) + " WHERE " + keyCondition(table, key);
}

QString SQLMutationBuilder::lockingQuery(const TableInfo &table, const QStringList &cells,
                                         const QList<ColumnValue> &key, bool isToBeDeleted) const
{
    // PostgreSQL locks only for those who may update, and shows them only the rows that they may update.
    const bool locks
        = m_databaseType == DatabaseType::mysql || (m_databaseType == DatabaseType::postgresql && !isToBeDeleted);
    return "SELECT " + (cells.isEmpty() ? "1" : cells.join(", ")) + " FROM "
        + qualifiedTableName(table.schema, table.name) + " WHERE " + keyCondition(table, key)
        + (locks ? " FOR UPDATE" : "");
}

QString SQLMutationBuilder::digest(const ColumnDefinition &column) const
{
    static const QRegularExpression text("char|text|json"), bytes("blob|binary|bytea");
    const QString type = column.dataType.toLower(), name = quoteIdentifier(column.name);
    const bool isText = type.contains(text);
    if (column.underlyingDataType == "ARRAY" || (!isText && !type.contains(bytes)))
        return {};
    switch (m_databaseType) {
    case DatabaseType::postgresql:
        return QString("concat(octet_length(%1), ' ', md5(%1))")
            .arg(isText ? "convert_to(" + name + "::text, 'UTF8')" : name);
    case DatabaseType::mysql:
        // The newest MySQL has no MD5 any more.
        return QString("CONCAT(LENGTH(%1), ' ', SHA2(%1, 256))")
            .arg(isText ? "CONVERT(" + name + " USING utf8mb4)" : name);
    default: return {};
    }
}

DatabaseValue SQLMutationBuilder::digestOf(const DatabaseValue &value) const
{
    const auto method = m_databaseType == DatabaseType::mysql ? QCryptographicHash::Sha256 : QCryptographicHash::Md5;
    const QByteArray bytes
        = value.kind() == DatabaseValue::Kind::data ? value.asData() : value.nonNullDescription().value_or("").toUtf8();
    return DatabaseValue::text(QString::number(bytes.size()) + ' '
                               + QString::fromLatin1(QCryptographicHash::hash(bytes, method).toHex()));
}

QString SQLMutationBuilder::storedRowQuery(const TableInfo &table, const QList<ColumnValue> &key) const
{
    return m_databaseType == DatabaseType::postgresql
        ? "RETURNING *"
        : "SELECT * FROM " + qualifiedTableName(table.schema, table.name) + " WHERE " + keyCondition(table, key);
}

QString SQLMutationBuilder::addedRowQuery(const TableInfo &table, const QList<ColumnValue> &values) const
{
    if (m_databaseType == DatabaseType::postgresql)
        return storedRowQuery(table, {});
    const QString start = "SELECT * FROM " + qualifiedTableName(table.schema, table.name) + " WHERE ";
    // A trigger can make the server ignore the row, and the number is then that of an earlier one.
    if (m_databaseType == DatabaseType::sqlite)
        return start + "_rowid_ = last_insert_rowid() AND changes() > 0";
    QStringList conditions;
    for (const QString &name : table.primaryKeyColumns()) {
        const auto typed = std::ranges::find(values, name, &ColumnValue::column);
        const bool isTyped = typed != values.end() && !typed->value.isNull();
        const bool isNumbered = table.column(name)->valueClause.value_or("").contains("AUTO_INCREMENT");
        // The server takes a zero for a number that is left to it, or not, as its SQL mode says.
        const bool isZero = isTyped && isNumbered && typed->value == DatabaseValue::integer(0);
        if (isZero || (!isTyped && !isNumbered))
            return {};
        conditions.append(isTyped ? keyCondition(table, { *typed }) : quoteIdentifier(name) + " = LAST_INSERT_ID()");
    }
    return conditions.isEmpty() ? QString() : start + conditions.join(" AND ");
}

QString SQLMutationBuilder::keyCondition(const TableInfo &table, const QList<ColumnValue> &key) const
{
    if (key.isEmpty())
        throw MutationError("A row cannot be changed without its primary key.");
    QStringList conditions;
    for (const auto &[column, value] : key)
        conditions.append(holdsValue(quoteIdentifier(column), typeOf(table, column), value));
    return conditions.join(" AND ");
}

QString SQLMutationBuilder::holdsValue(const QString &quotedColumn, const QString &columnType,
                                       const DatabaseValue &value) const
{
    if (value.isNull())
        return quotedColumn + " IS NULL";
    // PostgreSQL would compare in double precision, where a real 0.1 is not 0.1.
    if (m_databaseType == DatabaseType::postgresql && columnType == "real")
        return quotedColumn + " = " + literal(value) + "::real";
    // MariaDB would compare the bits with the number that the bytes spell as a text.
    if (m_databaseType == DatabaseType::mysql && columnType == "bit" && value.kind() == Kind::data)
        return quotedColumn + " = 0x" + hexText(value);
    // A clock that is put back makes two keys look alike, and "=" finds the same one for either. Then this finds both, so
    // that the count of changed rows is wrong. At any other time the server leaves the second half out beforehand.
    if (m_databaseType == DatabaseType::mysql && columnType == "timestamp") {
        return QString("(%1 = %2 OR (UNIX_TIMESTAMP(%2 + INTERVAL 1 HOUR) - UNIX_TIMESTAMP(%2 - INTERVAL 1 HOUR) > 7200"
                       " AND CAST(%1 AS DATETIME(6)) = %2))")
            .arg(quotedColumn, literal(value));
    }
    // Such bytes may be a text. Should there be both, the count of changed rows is wrong.
    if (m_databaseType == DatabaseType::sqlite && value.kind() == Kind::data && !value.asData().isValidUtf8())
        return QString("%1 IN (%2, CAST(%2 AS TEXT))").arg(quotedColumn, literal(value));
    return columnAsRead(quotedColumn, columnType) + " = " + literal(value);
}

QString SQLMutationBuilder::columnAsRead(const QString &quotedColumn, const QString &columnType) const
{
    // MySQL sends six digits of a FLOAT, which may be the exact key of another row. Compared as it is sent, the row
    // itself is always found, and a second one makes the count of changed rows wrong.
    if (m_databaseType == DatabaseType::mysql && columnType == "float")
        return "CAST(CAST(" + quotedColumn + " AS CHAR) AS DOUBLE)";
    return quotedColumn;
}
