#include "drift/check/typeorm/TypeORMSchemaParser.h"

#include "drift/check/typeorm/ProjectClasses.h"
#include "drift/check/typeorm/Relations.h"
#include "platform/files/Files.h"
#include "platform/process/Shell.h"
#include "platform/waiting/Stopping.h"

#include <QDir>
#include <QRegularExpression>

using namespace typeorm;

namespace {

std::vector<ParsedEntity> readEntities(ProjectClasses &classes, const ORMProject &project, const Naming &naming,
                                       const std::stop_token &stop)
{
    std::vector<ParsedEntity> entities;
    QSet<QString> tables;
    for (const QString &path : classes.entityFiles()) {
        throwIfStopped(stop);
        for (const DecoratedClass &found : classes.classesIn(path)) {
            if (!found.entity() && !found.decorator(u"ChildEntity"))
                continue;
            if (DecoratedClass whole = classes.withInheritance(found, path); whole.entity()) {
                entities.emplace_back(std::move(whole), project.databaseType, naming);
                entities.back().isOfOtherDatabase = classes.isOfOtherDatabase(found.name, path);
                if (!entities.back().isOfOtherDatabase)
                    tables << entities.back().table.id();
            }
        }
    }
    // Such an entity tells nothing of a table that this database has for another one.
    std::erase_if(entities, [&tables](const ParsedEntity &each) {
        return each.isOfOtherDatabase && tables.contains(each.table.id());
    });
    std::ranges::stable_partition(entities, std::logical_not(), &ParsedEntity::isOfOtherDatabase);
    return entities;
}

EntitiesByName byClassName(const std::vector<ParsedEntity> &entities)
{
    EntitiesByName byName;
    for (const ParsedEntity &entity : entities) {
        const QString &name = entity.declaration.name;
        if (!entity.isOfOtherDatabase || !byName.contains(name))
            byName.insert(name, byName.contains(name) ? nullptr : &entity);
    }
    return byName;
}

/// Sorts the tables into what the schema declares, and what it does not answer for.
class Collection {
public:
    Collection(ORMSchemaInfo &info, const QSet<QString> &internalTables) : m_info(info), m_unmanaged(internalTables) { }

    void add(const ParsedEntity &entity)
    {
        if (!entity.declaration.tableClass.isEmpty())
            return;
        if (entity.isOfOtherDatabase)
            m_info.optionalTables << entity.table.name;
        const bool isEmpty = entity.table.columns.isEmpty() && entity.partlyKnownBecause.isEmpty();
        add(entity.table, entity.partlyKnownBecause, entity.isNamed, entity.isSynchronized && !isEmpty);
        const Decorator *tree = entity.declaration.decorator(u"Tree");
        if (tree && tree->leadingString() == u"closure-table") {
            const QString name = stringValue(tree->options[u"closureTableName"]).value_or(entity.baseName);
            m_info.partlyKnownTables.insert(entity.table.name.chopped(entity.baseName.size()) + name + "_closure",
                                            entity.partlyKnownBecause);
        }
    }
    void add(const Junction &junction)
    {
        add(junction.table, junction.partlyKnownBecause, junction.isNamed, junction.isSynchronized);
    }

    /// Such entities have tables here too.
    void addPackages(const QSet<QString> &packages)
    {
        for (const QString &package : packages)
            m_unnamed << "the entities of " + package;
    }

    void finish()
    {
        m_info.owns = [unmanaged = m_unmanaged, knowsAll = m_unnamed.isEmpty()](const QString &name) {
            return knowsAll && !unmanaged.contains(name);
        };
        if (!m_unnamed.isEmpty()) {
            m_unnamed.sort();
            m_info.notes << "Tables that only your database has are not reported, because the names of some are not "
                            "known: of "
                    + m_unnamed.join(", of ");
        }
    }

private:
    void add(const TableInfo &table, QString reason, bool isNamed, bool isManaged)
    {
        if (!isManaged) {
            m_unmanaged.insert(table.name);
            return;
        }
        if (!isNamed) {
            if (!m_unnamed.contains(reason))
                m_unnamed << reason;
        } else if (const auto earlier = std::ranges::find(m_info.tables, table.id(), &TableInfo::id);
                   earlier == m_info.tables.end()) {
            m_info.tables.append(table);
        } else if (*earlier != table) {
            // A project may have entities for each engine, of which only the running program chooses some.
            *earlier = { .name = table.name, .schema = table.schema };
            reason = "several entities with this table";
        }
        if (!reason.isEmpty())
            m_info.partlyKnownTables.insert(table.name, reason);
    }

    ORMSchemaInfo &m_info;
    QSet<QString> m_unmanaged;
    QStringList m_unnamed;
};

/// The plain program cannot load TypeScript, and each of its helpers only one kind of module.
QString programFor(const QString &dataSource, const QString &root)
{
    static const QRegularExpression isModule(R"("type"\s*:\s*"module")");
    if (!dataSource.endsWith(u".ts"))
        return "typeorm";
    const QByteArray manifest = readProjectFile(root + "/package.json").value_or(QByteArray());
    return QString::fromUtf8(manifest).contains(isModule) ? "typeorm-ts-node-esm" : "typeorm-ts-node-commonjs";
}

void completeCommands(ORMSchemaInfo &info, const ORMProject &project)
{
    const QString dataSource = project.configPath.isEmpty() ? "data-source.ts" : project.configPath;
    const QString folder = dataSource.left(dataSource.lastIndexOf('/') + 1);
    const QStringList migrationFolders = QDir(project.root + '/' + folder).entryList({ "migration*" }, QDir::Dirs);
    const QString migration = folder + migrationFolders.value(0, "migrations") + "/DriftFix";
    const QString program = ' ' + programFor(dataSource, project.root) + ' ';
    // Where the program makes its DataSource itself, the user has to write such a file first.
    const bool isMissing = !QFileInfo(QDir(project.root).filePath(dataSource)).isFile();
    for (DriftCommand *command : { &info.resolveCommand, &info.pullCommand }) {
        command->text.replace(" typeorm ", program);
        command->text += " -d " + shellQuoted(dataSource);
        command->isForCopying |= isMissing;
    }
    info.resolveCommand.text += ' ' + shellQuoted(migration);
}

}

ORMSchemaInfo TypeORMSchemaParser::read(const ORMProject &project, const std::stop_token &stop) const
{
    ProjectClasses classes(project, stop);
    const Naming naming = Naming::of(classes, project.databaseType);
    std::vector<ParsedEntity> entities = readEntities(classes, project, naming, stop);
    if (entities.empty())
        throw ORMSchemaParserError::noModelsFound(project.root);
    const EntitiesByName byName = byClassName(entities);

    ORMSchemaInfo info = schemaInfo({}, classes.entityFiles().first());
    Collection collection(info, naming.internalTables);
    QList<Junction> junctions;
    for (ParsedEntity &entity : entities) {
        resolveRelations(entity, byName, naming);
        entity.addDeclaredIndexes();
        collection.add(entity);
        for (const Junction &junction : junctionTables(entity, byName, naming)) {
            if (entity.isOfOtherDatabase)
                info.optionalTables << junction.table.name;
            junctions << junction;
        }
    }
    for (const Junction &junction : std::as_const(junctions))
        collection.add(junction);
    collection.addPackages(classes.packagesWithEntities());
    collection.finish();
    if (project.databaseType == DatabaseType::postgresql) {
        for (const TableInfo &table : std::as_const(info.tables))
            info.managedSchemas.insert(table.schema);
    }
    if (classes.hasSeveralDatabases())
        info.makeTablesOptional("Your entities belong to several databases");
    completeCommands(info, project);
    return info;
}
