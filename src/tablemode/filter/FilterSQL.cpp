#include "tablemode/filter/FilterSQL.h"

#include "model/export/ResultExport.h"
#include "platform/text/NumberText.h"
#include "tablemode/TypedDate.h"
#include "tablemode/TypedNull.h"

#include <QRegularExpression>

namespace {

QString textLiteral(QString text, DatabaseType type)
{
    return SQLMutationBuilder(type).literal(DatabaseValue::text(text.remove(QChar::Null)));
}

/// PostgreSQL refuses to compare a number with '', and MySQL finds 0 equal to it.
QString asText(const QString &column, DatabaseType type)
{
    switch (type) {
    case DatabaseType::postgresql: return column + "::text";
    case DatabaseType::mysql: return "CAST(" + column + " AS CHAR)";
    default: return column;
    }
}

/// Writes the comparisons of one column with typed texts, so that they hold for the values as they are shown.
class FilteredColumn {
public:
    FilteredColumn(const QString &name, const TableInfo &table, DatabaseType type)
        : m_name(SQLMutationBuilder(type).quoteIdentifier(name)),
          m_definition(table.column(name) ? *table.column(name) : ColumnDefinition()),
          m_type(type)
    {
    }

    const QString &name() const { return m_name; }

    QString compared(const QString &operation, const QString &typed) const
    {
        return subject({ typed }) + ' ' + operation + ' ' + operand(typed);
    }

    QString isEqual(const QString &typed) const { return isNullLike(typed).value_or(compared("=", typed)); }

    QString isNotEqual(const QString &typed) const
    {
        const auto isNull = isNullLike(typed);
        return isNull ? "NOT " + *isNull : compared("!=", typed);
    }

    QString isBetween(const QString &low, const QString &high) const
    {
        return subject({ low, high }) + " BETWEEN " + operand(low) + " AND " + operand(high);
    }

    /// `before` and `after` are wildcards.
    QString isLike(const QString &before, QString typed, const QString &after) const
    {
        // For MySQL the meaning of a backslash depends on the SQL mode.
        const QString escape = m_type == DatabaseType::mysql ? "!" : "\\";
        for (const QString &special : { escape, QString("%"), QString("_") })
            typed.replace(special, escape + special);
        const QString pattern = textLiteral(before + typed + after, m_type);
        if (m_type == DatabaseType::postgresql)
            return asText(searchedText(), m_type) + " ILIKE " + pattern;
        return searchedText() + " LIKE " + pattern + " ESCAPE '" + escape + '\'';
    }

private:
    /// Where the typed text means NULL, as it does in a cell. Texts that read so are shown alike, and found too.
    std::optional<QString> isNullLike(const QString &typed) const
    {
        if (hasNoEmptyText(m_definition.dataType))
            return typed.isEmpty() || typed == nullWord ? std::optional('(' + m_name + " IS NULL)") : std::nullopt;
        return typed == nullWord ? std::optional('(' + m_name + " IS NULL OR " + asText(m_name, m_type) + " = 'NULL')")
                                 : std::nullopt;
    }

    bool hasType(std::initializer_list<const char *> names) const
    {
        const QString type = m_definition.dataType.section('(', 0, 0).trimmed().toLower();
        return std::ranges::any_of(names, [&type](const char *name) { return type == name; });
    }

    bool isInteger() const { return hasType({ "tinyint", "smallint", "mediumint", "int", "integer", "bigint" }); }

    bool isMySQLNumber() const
    {
        return m_type == DatabaseType::mysql && (isInteger() || hasType({ "decimal", "float", "double", "bit" }));
    }

    /// As a literal. Where truth values are numbers, their words count too.
    std::optional<QString> numberIn(const QString &typed) const
    {
        if (isNumberInSQL(typed.trimmed()))
            return typed.trimmed();
        const DatabaseValue truth = DatabaseValue::parse(typed.trimmed(), "boolean");
        if (truth.kind() == DatabaseValue::Kind::boolean && m_type != DatabaseType::postgresql
            && hasType({ "bit", "tinyint", "bool", "boolean" }))
            return SQLMutationBuilder(m_type).literal(truth);
        return std::nullopt;
    }

    QString subject(const QStringList &typed) const
    {
        // MySQL would read any word as 0.
        if (isMySQLNumber() && std::ranges::any_of(typed, [this](const QString &text) { return !numberIn(text); }))
            return asText(searchedText(), m_type);
        // No text ever equals an object.
        if (m_type == DatabaseType::mysql && hasType({ "json" }))
            return asText(m_name, m_type);
        // These have no "=", or one that compares sizes or takes no name.
        if (m_type == DatabaseType::postgresql
            && hasType(
                { "json", "jsonpath", "xml", "point", "path", "box", "polygon", "circle", "regclass", "regtype" }))
            return asText(m_name, m_type);
        return SQLMutationBuilder(m_type).columnAsRead(m_name, m_definition.dataType);
    }

    /// Mostly a text, which the server converts to the column's type.
    QString operand(const QString &typed) const
    {
        const DatabaseValue value = DatabaseValue::parse(typed, m_definition.dataType);
        if (value.kind() == DatabaseValue::Kind::data)
            return SQLMutationBuilder(m_type).literal(value);
        const QString text = textLiteral(typed, m_type);
        if (m_type == DatabaseType::sqlite && QStringList { "inf", "-inf" }.contains(typed, Qt::CaseInsensitive))
            return textOrNumber(text, SQLMutationBuilder(m_type).literal(DatabaseValue::parse(typed, "real")));
        const auto number = numberIn(typed);
        if (!number)
            return text;
        // MySQL would compare a text as floating point, and PostgreSQL refuse '2.5' for an integer.
        if (isMySQLNumber() || (m_type == DatabaseType::postgresql && isInteger()))
            return *number;
        // Where SQLite converts nothing, as for a sum in a view, it finds every number less than every text.
        if (m_type == DatabaseType::sqlite
            && (m_definition.underlyingDataType == "ANY" || hasType({ "bool", "boolean" })))
            return textOrNumber(text, *number);
        return text;
    }

    /// For SQLite, where each cell has a type of its own.
    QString textOrNumber(const QString &text, const QString &number) const
    {
        return "iif(typeof(" + m_name + ") = 'text', " + text + ", " + number + ')';
    }

    /// PostGIS's own text of a geometry is hexadecimal. Its functions lie in the schema of its types.
    std::optional<QString> geometryAsShown() const
    {
        static const QRegularExpression geometry(R"(\A(.+\.)?(geometry|geography)(\([\w,]+\))?\z)");
        const QRegularExpressionMatch type = geometry.match(m_definition.declaredType.value_or(QString()));
        if (m_type != DatabaseType::postgresql || !type.hasMatch() || m_definition.enumValues
            || m_definition.underlyingDataType != "USER-DEFINED")
            return std::nullopt;
        // The grid names the dimensions only where the number of ordinates does not tell them.
        return QString("(coalesce('SRID=' || nullif(%1ST_SRID(%2), 0) || ';', '')"
                       " || regexp_replace(replace(%1ST_AsText(%2), ',', ', '), ' ZM? [(]', '(', 'g'))")
            .arg(type.captured(1), m_name);
    }

    QString searchedText() const
    {
        if (const auto geometry = geometryAsShown())
            return *geometry;
        // As a text, every single address would end in "/32".
        if (m_type == DatabaseType::postgresql && hasType({ "inet" }))
            return "abbrev(" + m_name + ')';
        if (!isMySQLNumber())
            return m_name;
        if (m_definition.declaredType == "bit(1)")
            return "ELT(" + m_name + " + 1, 'false', 'true')";
        // Only integers are shown with their padding.
        const bool losesPadding = !isInteger() && m_definition.declaredType.value_or(QString()).endsWith("zerofill");
        return losesPadding || hasType({ "bit" }) ? '(' + m_name + " + 0)" : m_name;
    }

    QString m_name;
    ColumnDefinition m_definition;
    DatabaseType m_type;
};

std::optional<std::pair<QString, QString>> boundsIn(const QString &text)
{
    static const QRegularExpression twoBounds("\\A,*([^,]+),(.+)\\z", QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression outerBlanks("\\A[ \\t]+|[ \\t]+\\z");
    const QRegularExpressionMatch match = twoBounds.match(text);
    if (!match.hasMatch())
        return std::nullopt;
    return std::pair(match.captured(1).remove(outerBlanks), match.captured(2).remove(outerBlanks));
}

std::optional<QString> conditionSQL(const FilterCondition &filter, const TableInfo &table, DatabaseType type)
{
    using enum FilterOperator;
    const FilteredColumn filtered(filter.column, table, type);
    const QString &column = filtered.name();
    switch (filter.op) {
    case equals: return filtered.isEqual(filter.value);
    case notEquals: return filtered.isNotEqual(filter.value);
    case contains: return filtered.isLike("%", filter.value, "%");
    case startsWith: return filtered.isLike("", filter.value, "%");
    case isEmpty: return '(' + column + " IS NULL OR " + asText(column, type) + " = '')";
    case isNotEmpty: return '(' + column + " IS NOT NULL AND " + asText(column, type) + " != '')";
    case greaterThan:
    case after: return filtered.compared(">", filter.value);
    case lessThan:
    case before: return filtered.compared("<", filter.value);
    case greaterOrEqual: return filtered.compared(">=", filter.value);
    case lessOrEqual: return filtered.compared("<=", filter.value);
    case between:
        if (const auto bounds = boundsIn(filter.value))
            return filtered.isBetween(bounds->first, bounds->second);
        return std::nullopt;
    case isNull: return column + " IS NULL";
    case isNotNull: return column + " IS NOT NULL";
    case isTrue: return column + " = true";
    case isFalse: return column + " = false";
    }
    Q_UNREACHABLE();
}

}

QString combinedWhereClause(const FilterSet &filters, const TableInfo &table, DatabaseType type)
{
    QStringList conditions;
    for (const FilterCondition &filter : filters.inState(FilterState::applied)) {
        if (const auto condition = conditionSQL(filter, table, type))
            conditions.append(*condition);
    }
    QStringList parts { conditions.join(' ' + rawValue(filters.combinator) + ' '), filters.initialFilter.trimmed() };
    parts.removeAll(QString());
    if (parts.isEmpty())
        return {};
    return parts.size() == 1 ? "WHERE " + parts[0] : "WHERE (" + parts.join(") AND (") + ')';
}

QString holdsValues(const QList<ColumnValue> &values, const TableInfo &table, DatabaseType type)
{
    QStringList conditions;
    for (const auto &[column, value] : values) {
        const FilteredColumn filtered(column, table, type);
        conditions.append(value.isNull() ? filtered.name() + " IS NULL" : filtered.isEqual(wholeText(value)));
    }
    return conditions.join(" AND ");
}

std::optional<QString> whyNotFilterable(const FilterSet &filters, const TableInfo &table, DatabaseType type)
{
    using enum FilterOperator;
    for (const FilterCondition &filter : filters.inState(FilterState::applied)) {
        const ColumnDefinition *column = table.column(filter.column);
        // SQLite compares dates as the texts that they are, and a search does so everywhere.
        if (type == DatabaseType::sqlite || !column || !takesValue(filter.op) || filter.op == contains
            || filter.op == startsWith)
            continue;
        const auto bounds = filter.op == between ? boundsIn(filter.value) : std::nullopt;
        for (const QString &typed :
             bounds ? QStringList { bounds->first, bounds->second } : QStringList { filter.value }) {
            if (const auto reason = whyUnclearDate(typed, column->dataType))
                return reason;
        }
    }
    return std::nullopt;
}
