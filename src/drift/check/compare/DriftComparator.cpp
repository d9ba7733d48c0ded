#include "drift/check/compare/DriftComparator.h"

#include "drift/check/ORMSchemaParserRegistry.h"
#include "drift/check/compare/TablePair.h"
#include "platform/text/Characters.h"

#include <QMap>

namespace {

using TablesByKey = QMap<QString, const TableInfo *>;

/// By the tables' names in lower case.
using ReasonsByTable = QHash<QString, QString>;

/// Decides which tables take part, and which two are the same.
class TableMatching {
public:
    TableMatching(const ORMSchemaInfo &orm, const ReasonsByTable &partlyKnown, const SchemaInfo &schema,
                  bool isSchemaScoped)
        : m_isSchemaScoped(isSchemaScoped)
    {
        QSet<QString> scope = orm.managedSchemas;
        for (const TableInfo &table : orm.tables) {
            if (!declared.contains(key(table)))
                declared.insert(key(table), &table);
            if (orm.managedSchemas.isEmpty())
                scope.insert(table.schema);
        }

        const QSet<QString> bookkeeping = ORMSchemaParserRegistry::internalTables(orm.ormName) << "spatial_ref_sys";
        for (const SchemaEntry &entry : schema.schemas) {
            for (const TableInfo &table : entry.tables) {
                if (table.isView() || (isSchemaScoped && !scope.contains(table.schema)))
                    continue;
                const TableInfo *partner = declared.value(key(table));
                if (!partner && (table.partitionRoot || partlyKnown.contains(table.name.toLower())))
                    continue;
                if (!partner && (bookkeeping.contains(table.name) || !orm.owns(table.name))) {
                    if (orm.hasPackageTables)
                        ofPackages << &table;
                    continue;
                }
                const QString preferredSchema = partner ? partner->schema : "public";
                const TableInfo *&chosen = live[key(table)];
                if (!chosen || (chosen->schema != preferredSchema && table.schema == preferredSchema))
                    chosen = &table;
            }
        }
        if (!isSchemaScoped)
            leaveOutForeignSchemas();
    }

    QString label(const TableInfo &table) const { return m_isSchemaScoped ? table.id() : table.name; }

    TablesByKey declared;
    TablesByKey live;
    QList<const TableInfo *> ofPackages;

private:
    QString key(const TableInfo &table) const { return m_isSchemaScoped ? table.id() : table.name.toLower(); }

    /// Hosted databases come with schemas full of their own tables.
    void leaveOutForeignSchemas()
    {
        QSet<QString> usedSchemas;
        for (const auto &[key, table] : live.asKeyValueRange()) {
            if (declared.contains(key))
                usedSchemas.insert(table->schema);
        }
        if (usedSchemas.isEmpty())
            return;
        live.removeIf([&](TablesByKey::iterator each) { return !usedSchemas.contains(each.value()->schema); });
        ofPackages.removeIf([&](const TableInfo *each) { return !usedSchemas.contains(each->schema); });
    }

    bool m_isSchemaScoped;
};

QStringList notesOn(const ORMSchemaInfo &orm, const ReasonsByTable &partlyKnown, const SchemaInfo &live)
{
    QMap<QString, QStringList> namesByReason;
    for (const TableInfo &table : live.tables()) {
        if (const auto found = partlyKnown.find(table.name.toLower()); found != partlyKnown.end())
            namesByReason[*found] << table.name;
    }
    // A long list of reasons helps nobody.
    constexpr qsizetype mostReasons = 6;
    QStringList reasons = namesByReason.keys();
    std::ranges::stable_sort(reasons, std::greater(), [&](const QString &each) { return namesByReason[each].size(); });
    for (const QString &reason : reasons.mid(mostReasons))
        namesByReason[""] << namesByReason.take(reason);
    QStringList notes = orm.notes;
    for (auto &&[reason, names] : namesByReason.asKeyValueRange()) {
        names.sort();
        notes << "Not fully compared, because "
                + (reason.isEmpty() ? "not all of their definition can be read from your code" : "of " + reason) + ": "
                + names.join(", ");
    }
    if (!namesByReason.isEmpty())
        notes << "What only your database has of these tables is not reported.";
    return notes;
}

}

DriftResult DriftComparator::compare(const ORMSchemaInfo &orm, const SchemaInfo &live, DatabaseType databaseType)
{
    const bool isStrict = orm.ormName == u"Drizzle";
    const bool isSchemaScoped = isStrict || (orm.ormName == u"TypeORM" && databaseType == DatabaseType::postgresql);
    const bool hasUnsizedKeys = orm.ormName == u"Django", lacksUnnamedKeys = orm.ormName == u"Rails";
    ReasonsByTable partlyKnown;
    for (const auto &[name, reason] : orm.partlyKnownTables.asKeyValueRange())
        partlyKnown.insert(name.toLower(), firstCharacters(reason.simplified(), 200));
    const TableMatching tables(orm, partlyKnown, live, isSchemaScoped);

    QList<DriftItem> onlyDeclared, onlyLive, withinTables;
    qsizetype takingPart = tables.declared.size();
    for (const auto &[key, table] : tables.declared.asKeyValueRange()) {
        if (const TableInfo *partner = tables.live.value(key)) {
            const TablePair pair { *table,   *partner,       tables.label(*table), databaseType,
                                   isStrict, hasUnsizedKeys, lacksUnnamedKeys };
            QList<DriftItem> items = compareColumns(pair) + compareIndexes(pair) + compareForeignKeys(pair);
            const auto lacksColumn = [&items](DriftStatus status) {
                return std::ranges::any_of(items, [status](const DriftItem &item) {
                    return item.objectType == DriftObjectType::column && item.status == status;
                });
            };
            if (!orm.unknownRename.isEmpty() && lacksColumn(DriftStatus::missingInDB)
                && lacksColumn(DriftStatus::missingInCode)) {
                partlyKnown.insert(table->name.toLower(), orm.unknownRename);
                items.removeIf([](const DriftItem &item) { return item.status == DriftStatus::missingInDB; });
            }
            if (partlyKnown.contains(table->name.toLower()))
                items.removeIf([](const DriftItem &item) { return item.status == DriftStatus::missingInCode; });
            withinTables << items;
        } else if (orm.optionalTables.contains(table->name)) {
            --takingPart;
        } else {
            onlyDeclared.append({ .tableName = tables.label(*table),
                                  .objectName = table->name,
                                  .status = DriftStatus::missingInDB,
                                  .ormValue = table->id(),
                                  .detail = "Table defined in code but not in database" });
        }
    }
    for (const auto &[key, table] : tables.live.asKeyValueRange()) {
        if (!tables.declared.contains(key)) {
            onlyLive.append({ .tableName = tables.label(*table),
                              .objectName = table->name,
                              .status = DriftStatus::missingInCode,
                              .dbValue = table->id(),
                              .detail = "Table exists in database but not in code" });
        }
    }
    return { .ormName = orm.ormName,
             .schemaFilePath = orm.schemaFilePath,
             .resolveCommand = orm.resolveCommand,
             .pullCommand = orm.pullCommand,
             .items = onlyDeclared + onlyLive + withinTables,
             .checkedAt = currentTimestamp(),
             .totalDBTables = int(takingPart + onlyLive.size()),
             .sourceVersion = orm.sourceVersion,
             .notes = notesOn(orm, partlyKnown, live),
             .packageTables = int(tables.ofPackages.size()) };
}
