#include "snapshot/copy/privacy/RelatedColumns.h"

QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships)
{
    QList<RelatedColumns> pairs;
    for (const SnapshotRelationship &key : relationships) {
        const qsizetype count = std::min(key.sourceColumns.size(), key.referencedColumns.size());
        for (qsizetype place = 0; place < count; ++place)
            pairs.push_back(
                { { key.source, key.sourceColumns[place] }, { key.referenced, key.referencedColumns[place] } });
    }
    return pairs;
}

QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships,
                                     const QSet<SnapshotTableID> &tables)
{
    QList<RelatedColumns> pairs = relatedColumns(relationships);
    pairs.removeIf([&tables](const RelatedColumns &pair) {
        return !tables.contains(pair.source.table) || !tables.contains(pair.referenced.table);
    });
    return pairs;
}
