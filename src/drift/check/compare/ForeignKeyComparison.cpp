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

    QString target() const
    {
        return QString("%1.%2(%3) ON DELETE %4 ON UPDATE %5")
            .arg(referencedSchema, referencedTable, referencedColumns.join(", "), onDelete, onUpdate);
    }
    QString text() const { return sourceColumns.join(", ") + " → " + target(); }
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

QList<ForeignKeyKey> withoutPartner(const ForeignKeyKeys &keys, const ForeignKeyKeys &others)
{
    QList<ForeignKeyKey> found;
    std::ranges::copy_if(keys, std::back_inserter(found),
                         [&others](const ForeignKeyKey &key) { return !hasPartner(key, others); });
    return found;
}

}

QList<DriftItem> compareForeignKeys(const TablePair &tables)
{
    const ForeignKeyKeys declared = keysOf(tables.declared, tables.isStrict);
    const ForeignKeyKeys live = keysOf(tables.live, tables.isStrict);

    QList<DriftItem> items;
    QList<ForeignKeyKey> onlyLive = withoutPartner(live, declared);
    for (const ForeignKeyKey &key : withoutPartner(declared, live)) {
        const QString columns = key.sourceColumns.join(", ");
        const auto other = std::ranges::find(onlyLive, key.sourceColumns, &ForeignKeyKey::sourceColumns);
        if (other == onlyLive.end()) {
            items << tables.missingInDB(DriftObjectType::foreignKey, columns, key.text(),
                                        "Foreign key in code, not in database");
            continue;
        }
        items.append({ .tableName = tables.label,
                       .objectType = DriftObjectType::foreignKey,
                       .objectName = columns,
                       .ormValue = tables.isStrict ? key.target() : key.referencedTable,
                       .dbValue = tables.isStrict ? other->target() : other->referencedTable,
                       .detail = "target" });
        onlyLive.erase(other);
    }
    for (const ForeignKeyKey &key : std::as_const(onlyLive)) {
        items << tables.missingInCode(DriftObjectType::foreignKey, key.sourceColumns.join(", "), key.text(),
                                      "Foreign key in database, not in code");
    }
    return items;
}
