#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include "snapshot/copy/planning/Padding.h"
#include "snapshot/copy/privacy/substitutes/ColumnSanitizer.h"
#include "snapshot/copy/privacy/substitutes/ShapedSubstitutes.h"
#include "snapshot/copy/privacy/substitutes/Substitutes.h"

namespace {

/// Columns that foreign keys join share the smallest limit among them, so that their substitutes stay equal.
QHash<SnapshotColumnID, qint64> characterLengthLimits(const SchemaRelationshipGraph &graph,
                                                      const QSet<SnapshotTableID> &tables)
{
    QHash<SnapshotColumnID, qint64> limits;
    for (const SnapshotTableID &table : tables) {
        for (const ColumnDefinition &column : graph.tables.value(table).columns) {
            if (const auto limit = SnapshotColumnType(column).characterLimit)
                limits.insert({ table, column.name }, *limit);
        }
    }
    const QList<RelatedColumns> pairs = relatedColumns(graph.relationships, tables);
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = false;
        for (const auto &[source, referenced] : pairs) {
            const qint64 one = limits.value(source, Substitutes::noLimit);
            const qint64 other = limits.value(referenced, Substitutes::noLimit);
            if (one == other)
                continue;
            limits.insert(one < other ? referenced : source, std::min(one, other));
            hasChanged = true;
        }
    }
    return limits;
}

/// With those that foreign keys join to them, directly or not.
QSet<SnapshotColumnID> withRelated(QSet<SnapshotColumnID> columns, const QList<RelatedColumns> &pairs)
{
    for (qsizetype known = -1; std::exchange(known, columns.size()) < columns.size();) {
        for (const auto &[source, referenced] : pairs) {
            if (columns.contains(source) || columns.contains(referenced))
                columns << source << referenced;
        }
    }
    return columns;
}

/// The columns that foreign keys join to a citext key.
QSet<SnapshotColumnID> caselessKeys(const SchemaRelationshipGraph &graph, const QList<RelatedColumns> &pairs)
{
    QSet<SnapshotColumnID> keys;
    for (const auto &[source, referenced] : pairs) {
        const ColumnDefinition *column = graph.tables.find(referenced.table)->column(referenced.column);
        if (column && SnapshotColumnType(*column).ignoresCase)
            keys << referenced;
    }
    return withRelated(keys, pairs);
}

DatabaseValue inLowerCase(const DatabaseValue &value)
{
    return value.kind() == DatabaseValue::Kind::text ? DatabaseValue::text(value.asText().toLower()) : value;
}

}

SnapshotSanitizer::SnapshotSanitizer(QByteArray key, SnapshotSanitizationRules rules,
                                     const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &plannedTables)
    : m_key(std::move(key)),
      m_rules(std::move(rules)),
      m_characterLimits(characterLengthLimits(graph, plannedTables)),
      m_relatedColumns(relatedColumns(graph.relationships, plannedTables)),
      m_shapedSubstitutes(std::make_shared<ShapedSubstitutes>(m_key))
{
    m_caselessKeys = caselessKeys(graph, m_relatedColumns);
}

bool SnapshotSanitizer::keepShapeOf(const QSet<SnapshotColumnID> &columns)
{
    const qsizetype before = m_shapedColumns.size();
    for (const SnapshotColumnID &column : columns) {
        const SnapshotSanitizationRule::Kind rule = m_rules.value(column).kind;
        if (rule != SnapshotSanitizationRule::null && rule != SnapshotSanitizationRule::placeholder)
            m_shapedColumns += withRelated({ column }, m_relatedColumns);
    }
    return m_shapedColumns.size() > before;
}

SnapshotSanitizer::Substitution SnapshotSanitizer::substitution(const SnapshotTableID &table,
                                                                const ColumnDefinition &column) const
{
    const SnapshotColumnID id { table, column.name };
    const SnapshotSanitizationRule rule = m_rules.value(id);
    if (rule.keepsValues())
        return {};
    const qint64 limit = m_characterLimits.value(id, Substitutes::noLimit);
    Substitution substitute = ColumnSanitizer(m_key, rule, table, column, limit);
    if (m_shapedColumns.contains(id)) {
        substitute = [usual = substitute, shaped = m_shapedSubstitutes, rule = rule.kind,
                      type = SnapshotColumnType(column), limit](const DatabaseValue &value) {
            const DatabaseValue substitute = usual(value);
            return substitute == value ? value : (*shaped)(value, rule, type, limit).value_or(substitute);
        };
    }
    // Keys that the server takes for equal must get one substitute, however they are spelled.
    if (m_caselessKeys.contains(id))
        substitute = [substitute](const DatabaseValue &value) { return substitute(inLowerCase(value)); };
    if (isPadded(&column))
        substitute = [substitute](const DatabaseValue &value) { return substitute(withoutPadding(value)); };
    return substitute;
}
