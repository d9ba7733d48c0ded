#include "tablemode/filter/FilterSQL.h"

#include "model/editing/SQLMutationBuilder.h"

#include <QRegularExpression>

namespace {

QString textLiteral(QString text, DatabaseType type)
{
    return SQLMutationBuilder(type).literal(DatabaseValue::text(text.remove(QChar::Null)));
}

/// A text, which the server converts to the column's type. SQLite cannot do so for a column without a type, such as a
/// sum in a view, and finds every number less than every text.
QString operand(const QString &text, const ColumnDefinition &column, DatabaseType type)
{
    static const QRegularExpression number("\\A-?[0-9]+(\\.[0-9]+)?\\z");
    if (type != DatabaseType::sqlite || column.underlyingDataType != "ANY" || !number.match(text).hasMatch())
        return textLiteral(text, type);
    return "iif(typeof(" + SQLMutationBuilder(type).quoteIdentifier(column.name) + ") = 'text', "
        + textLiteral(text, type) + ", " + text + ')';
}

QString withoutWildcards(QString text) { return text.replace('\\', "\\\\").replace('%', "\\%").replace('_', "\\_"); }

QString likeSQL(const QString &column, const QString &pattern, DatabaseType type)
{
    if (type == DatabaseType::postgresql)
        return column + "::text ILIKE " + textLiteral(pattern, type);
    return column + " LIKE " + textLiteral(pattern, type) + (type == DatabaseType::sqlite ? " ESCAPE '\\'" : "");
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
    const QString column = SQLMutationBuilder(type).quoteIdentifier(filter.column);
    const ColumnDefinition definition = table.column(filter.column) ? *table.column(filter.column) : ColumnDefinition();
    const QString value = operand(filter.value, definition, type);
    switch (filter.op) {
    case equals: return column + " = " + value;
    case notEquals: return column + " != " + value;
    case contains: return likeSQL(column, '%' + withoutWildcards(filter.value) + '%', type);
    case startsWith: return likeSQL(column, withoutWildcards(filter.value) + '%', type);
    case isEmpty: return '(' + column + " IS NULL OR " + asText(column, type) + " = '')";
    case isNotEmpty: return '(' + column + " IS NOT NULL AND " + asText(column, type) + " != '')";
    case greaterThan:
    case after: return column + " > " + value;
    case lessThan:
    case before: return column + " < " + value;
    case greaterOrEqual: return column + " >= " + value;
    case lessOrEqual: return column + " <= " + value;
    case between:
        if (const auto bounds = boundsIn(filter.value))
            return column + " BETWEEN " + operand(bounds->first, definition, type) + " AND "
                + operand(bounds->second, definition, type);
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
