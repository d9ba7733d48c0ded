#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include "snapshot/copy/planning/Padding.h"
#include "snapshot/copy/privacy/substitutes/ColumnSanitizer.h"
#include "snapshot/copy/privacy/RelatedColumns.h"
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

/// The columns that foreign keys join, directly or not, to a citext key.
QSet<SnapshotColumnID> caselessKeys(const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &tables)
{
    const QList<RelatedColumns> pairs = relatedColumns(graph.relationships, tables);
    QSet<SnapshotColumnID> keys;
    for (const auto &[source, referenced] : pairs) {
        const ColumnDefinition *column = graph.tables.find(referenced.table)->column(referenced.column);
        if (column && SnapshotColumnType(*column).ignoresCase)
            keys << referenced;
    }
    for (qsizetype known = 0; std::exchange(known, keys.size()) < keys.size();) {
        for (const auto &[source, referenced] : pairs) {
            if (keys.contains(source) || keys.contains(referenced))
                keys << source << referenced;
        }
    }
    return keys;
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
      m_caselessKeys(caselessKeys(graph, plannedTables))
{
}

SnapshotSanitizer::Substitution SnapshotSanitizer::substitution(const SnapshotTableID &table,
                                                                const ColumnDefinition &column) const
{
    const SnapshotColumnID id { table, column.name };
    const SnapshotSanitizationRule rule = m_rules.value(id);
    if (rule.keepsValues())
        return {};
    Substitution substitute
        = ColumnSanitizer(m_key, rule, table, column, m_characterLimits.value(id, Substitutes::noLimit));
    // Keys that the server takes for equal must get one substitute, however they are spelled.
    if (m_caselessKeys.contains(id))
        substitute = [substitute](const DatabaseValue &value) { return substitute(inLowerCase(value)); };
    if (isPadded(&column))
        substitute = [substitute](const DatabaseValue &value) { return substitute(withoutPadding(value)); };
    return substitute;
}
