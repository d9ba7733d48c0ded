#include "drift/check/compare/TablePair.h"

#include <QMap>

namespace {

struct ForeignKeyKey {
    QStringList sourceColumns;
    QString referencedSchema;
    QString referencedTable;
    QStringList referencedColumns;
    QString onDelete;
    QString onUpdate;

    QString text() const
    {
        return QString("%1 → %2.%3(%4) ON DELETE %5 ON UPDATE %6")
            .arg(sourceColumns.join(", "), referencedSchema, referencedTable, referencedColumns.join(", "), onDelete,
                 onUpdate);
    }
};

/// By their text, so sorted and each once.
using ForeignKeyKeys = QMap<QString, ForeignKeyKey>;

ForeignKeyKeys keysOf(const TableInfo &table, bool isStrict)
{
    // What the server copies for partitions nobody declares.
    QList<ForeignKeyInfo> pairs = table.foreignKeys;
    pairs.removeIf([](const ForeignKeyInfo &pair) { return pair.isInherited; });
    std::ranges::stable_sort(pairs, {}, &ForeignKeyInfo::position);

    ForeignKeyKeys keys;
    QMap<QString, ForeignKeyKey> constraints;
    for (const ForeignKeyInfo &pair : std::as_const(pairs)) {
        if (!isStrict) {
            const ForeignKeyKey key { .sourceColumns = { pair.sourceColumn.toLower() },
                                      .referencedTable = pair.referencedTable.toLower() };
            keys.insert(key.text(), key);
            continue;
        }
        ForeignKeyKey &key = constraints[pair.name];
        if (key.sourceColumns.isEmpty()) {
            key = { .referencedSchema = pair.referencedSchema.value_or("public"),
                    .referencedTable = pair.referencedTable,
                    .onDelete = pair.onDelete.toUpper(),
                    .onUpdate = pair.onUpdate.toUpper() };
        }
        key.sourceColumns << pair.sourceColumn;
        key.referencedColumns << pair.referencedColumn;
    }
    for (const ForeignKeyKey &key : std::as_const(constraints))
        keys.insert(key.text(), key);
    return keys;
}

bool hasPartner(const ForeignKeyKey &key, const ForeignKeyKeys &others)
{
    return others.contains(key.text()) || std::ranges::any_of(others, [&key](const ForeignKeyKey &other) {
               const bool isTargetUnknown = key.referencedTable.isEmpty() || other.referencedTable.isEmpty();
               return isTargetUnknown && key.sourceColumns == other.sourceColumns;
           });
}

}

QList<DriftItem> compareForeignKeys(const TablePair &tables)
{
    const ForeignKeyKeys declared = keysOf(tables.declared, tables.isStrict);
    const ForeignKeyKeys live = keysOf(tables.live, tables.isStrict);

    QList<DriftItem> items;
    for (const ForeignKeyKey &key : declared) {
        if (!hasPartner(key, live))
            items << tables.missingInDB(DriftObjectType::foreignKey, key.sourceColumns.join(", "), key.text(),
                                        "Foreign key in code, not in database");
    }
    for (const ForeignKeyKey &key : live) {
        if (!hasPartner(key, declared))
            items << tables.missingInCode(DriftObjectType::foreignKey, key.sourceColumns.join(", "), key.text(),
                                          "Foreign key in database, not in code");
    }
    return items;
}
