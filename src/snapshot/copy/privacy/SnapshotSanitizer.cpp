#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include "snapshot/copy/privacy/ColumnSanitizer.h"
#include "snapshot/copy/privacy/RelatedColumns.h"
#include "snapshot/copy/privacy/Substitutes.h"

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

}

SnapshotSanitizer::SnapshotSanitizer(QByteArray key, SnapshotSanitizationRules rules,
                                     const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &plannedTables)
    : m_key(std::move(key)),
      m_rules(std::move(rules)),
      m_characterLimits(characterLengthLimits(graph, plannedTables))
{
}

SnapshotSanitizer::Substitution SnapshotSanitizer::substitution(const SnapshotTableID &table,
                                                                const ColumnDefinition &column) const
{
    const SnapshotColumnID id { table, column.name };
    const SnapshotSanitizationRule rule = m_rules.value(id);
    if (rule.keepsValues())
        return {};
    return ColumnSanitizer(m_key, rule, table, column, m_characterLimits.value(id, Substitutes::noLimit));
}
