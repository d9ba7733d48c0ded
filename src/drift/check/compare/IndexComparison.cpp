#include "drift/check/compare/ExpressionIdentity.h"
#include "drift/check/compare/TablePair.h"
#include "model/sql/SQLExpression.h"

#include <QMap>
#include <QRegularExpression>

namespace {

/// An index without its name.
struct IndexKey {
    /// As items show them.
    QStringList shownKeys;
    QString method;
    bool isUnique = false;
    /// All that is compared beside the uniqueness.
    QStringList identity;
    /// Servers and ORMs add such an index unasked. It may be another's partner, but is never reported.
    bool isIncidental = false;

    QString text() const { return (isUnique ? "unique " : "") + method + " index(" + shownKeys.join(", ") + ')'; }
    bool isSameAs(const IndexKey &other) const { return isUnique == other.isUnique && identity == other.identity; }
};

QString shownKey(QString key)
{
    static const QRegularExpression sortOrder("( (asc|desc))?( nulls (first|last))?$");
    return key.contains(' ') ? key.remove(sortOrder) : key;
}

QString withoutQualifier(QString key, const QString &tableName)
{
    if (!key.contains('.'))
        return key;
    return key.remove(
        QRegularExpression(R"re((?i)(?<![\w$])"?)re" + QRegularExpression::escape(tableName) + R"("?\.)"));
}

IndexKey strictKey(const IndexInfo &index, const QString &tableName)
{
    IndexKey key { .method = index.indexType.toLower(), .isUnique = index.isUnique };
    for (const QString &column : index.columns) {
        key.shownKeys << shownKey(withoutQualifier(lowercasedOutsideQuotes(normalizeSQLExpression(column)), tableName));
        key.identity << indexKeyIdentity(column, tableName).join(' ');
    }
    key.identity << "USING " + key.method;
    for (const QString &column : index.includedColumns)
        key.identity << "INCLUDE " + indexKeyIdentity(column, tableName).join(' ');
    if (index.predicate)
        key.identity << "WHERE " + expressionIdentity(*index.predicate, tableName).join(' ');
    return key;
}

/// Neither the order of the columns nor their letter case counts.
IndexKey looseKey(const QStringList &columns, bool isUnique, const QString &tableName)
{
    IndexKey key { .isUnique = isUnique };
    for (const QString &column : columns) {
        key.shownKeys << shownKey(column.toLower().remove('"').trimmed());
        key.identity << indexKeyIdentity(column, tableName).join(' ').toLower();
    }
    key.shownKeys.sort();
    key.identity.sort();
    return key;
}

bool hasExpression(const IndexInfo &index, const TableInfo &table)
{
    return std::ranges::any_of(index.columns, [&table](const QString &key) {
        return !table.column(key) && indexKeyIdentity(key, table.name).size() > 1;
    });
}

/// The column sets over which MySQL makes an index for a foreign key. It stays when that key is dropped.
QList<QStringList> foreignKeyIdentities(const TablePair &tables)
{
    QList<QStringList> identities;
    for (const TableInfo *table : { &tables.declared, &tables.live }) {
        QMap<QString, QStringList> constraints;
        for (const ForeignKeyInfo &pair : table->foreignKeys) {
            constraints[pair.name] << pair.sourceColumn;
            identities << looseKey({ pair.sourceColumn }, false, table->name).identity;
        }
        for (const QStringList &columns : std::as_const(constraints))
            identities << looseKey(columns, false, table->name).identity;
    }
    return identities;
}

/// Laravel, where it alters an SQLite table by making it anew, adds an index with a hashed name for each foreign key.
bool cameWithRebuild(const IndexInfo &index, const TableInfo &table, DatabaseType databaseType)
{
    static const QRegularExpression hashedName("^IDX_[0-9A-F]{12,}$");
    return databaseType == DatabaseType::sqlite && !index.isUnique && table.foreignKey(index.columns.value(0))
        && index.name.contains(hashedName);
}

QList<IndexKey> looseKeys(const TableInfo &table, const TablePair &tables)
{
    const bool isMySQL = tables.databaseType == DatabaseType::mysql;
    QList<IndexKey> keys;
    for (IndexInfo index : table.indexes) {
        // Not every ORM tells how much of a column MySQL indexes.
        static const QRegularExpression length("\\(\\d+\\)$");
        if (isMySQL)
            index.columns.replaceInStrings(length, "");
        const bool isKnownByName = std::ranges::any_of(tables.declared.indexes, [&index](const IndexInfo &declared) {
            return declared.columns.isEmpty() && declared.name == index.name;
        });
        if (tables.databaseType != DatabaseType::postgresql && (isKnownByName || hasExpression(index, table)))
            continue;
        keys << looseKey(isKnownByName ? QStringList { index.name } : index.columns, index.isUnique, table.name);
        keys.last().isIncidental = (isMySQL && index.name == u"PRIMARY")
            || cameWithRebuild(index, table, tables.databaseType)
            || (tables.lacksUnnamedKeys && index.name.startsWith("sqlite_autoindex_"));
    }

    const QStringList primaryKey = looseKey(tables.declared.primaryKeyColumns(), true, table.name).identity;
    QList<QStringList> covered = isMySQL ? foreignKeyIdentities(tables) : QList<QStringList>();
    for (const IndexKey &key : std::as_const(keys)) {
        if (key.isUnique)
            covered << key.identity;
    }
    for (IndexKey &key : keys)
        key.isIncidental |= key.identity == primaryKey || (!key.isUnique && covered.contains(key.identity));
    return keys;
}

/// In CREATE TABLE PostgreSQL passes over a UNIQUE that says the same as the primary key.
bool repeatsPrimaryKey(const IndexInfo &index, const TableInfo &declared)
{
    QStringList columns = index.columns, primaryKey = declared.primaryKeyColumns();
    columns.replaceInStrings("\"", "");
    columns.sort();
    primaryKey.sort();
    return index.isUnique && !index.predicate && columns == primaryKey;
}

QList<IndexKey> keysOf(const TableInfo &table, const TablePair &tables)
{
    if (!tables.isStrict)
        return looseKeys(table, tables);
    QList<IndexKey> keys;
    for (const IndexInfo &index : table.indexes) {
        keys << strictKey(index, table.name);
        keys.last().isIncidental = repeatsPrimaryKey(index, tables.declared);
    }
    return keys;
}

/// Sorted, and each once.
QList<IndexKey> withoutPartner(const QList<IndexKey> &keys, const QList<IndexKey> &others)
{
    QList<IndexKey> found;
    for (const IndexKey &key : keys) {
        const auto isSame = [&key](const IndexKey &other) { return key.isSameAs(other); };
        if (!key.isIncidental && std::ranges::none_of(others, isSame) && std::ranges::none_of(found, isSame))
            found << key;
    }
    std::ranges::stable_sort(found, std::less(), &IndexKey::shownKeys);
    return found;
}

}

QList<DriftItem> compareIndexes(const TablePair &tables)
{
    const QList<IndexKey> declared = keysOf(tables.declared, tables);
    const QList<IndexKey> live = keysOf(tables.live, tables);

    QList<DriftItem> items;
    for (const IndexKey &key : withoutPartner(declared, live))
        items << tables.missingInDB(DriftObjectType::index, key.shownKeys.join(", "), key.text(),
                                    "Index in code, not in database");
    for (const IndexKey &key : withoutPartner(live, declared))
        items << tables.missingInCode(DriftObjectType::index, key.shownKeys.join(", "), key.text(),
                                      "Index in database, not in code");
    return items;
}
