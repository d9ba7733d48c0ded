#include "drift/check/typeorm/TypeORMSchemaParser.h"

#include "drift/check/typeorm/ProjectClasses.h"
#include "drift/check/typeorm/Refusal.h"
#include "drift/check/typeorm/Relations.h"
#include "drift/check/typeorm/SupportedSetup.h"
#include "platform/Stopping.h"
#include "platform/process/Shell.h"

using namespace typeorm;

namespace {

std::vector<ParsedEntity> readEntities(ProjectClasses &classes, const ORMProject &project, const std::stop_token &stop)
{
    const QString defaultSchema = dataSourceSchema(project);
    std::vector<ParsedEntity> entities;
    for (const QString &path : classes.entityFiles()) {
        throwIfStopped(stop);
        for (const DecoratedClass &found : classes.classesIn(path)) {
            checkSupported(found);
            if (!found.decorator(u"Entity"))
                continue;
            DecoratedClass whole = classes.withInheritance(found, path);
            checkSupported(whole);
            entities.emplace_back(std::move(whole), project.databaseType, defaultSchema);
        }
    }
    return entities;
}

EntitiesByName byClassName(const std::vector<ParsedEntity> &entities)
{
    EntitiesByName byName;
    for (const ParsedEntity &entity : entities) {
        const QString &name = entity.declaration.name;
        if (byName.contains(name))
            throw refusal("found multiple entities named " + name + "; relation targets would be ambiguous.");
        byName.insert(name, &entity);
    }
    return byName;
}

void completeCommands(ORMSchemaInfo &info, const QString &configPath)
{
    const QString dataSource = configPath.isEmpty() ? "data-source.ts" : configPath;
    const QString migration = dataSource.left(dataSource.lastIndexOf('/') + 1) + "migrations/DriftFix";
    for (QString *command : { &info.resolveCommand, &info.pullCommand }) {
        // The plain program cannot load TypeScript.
        if (dataSource.endsWith(u".ts"))
            command->replace(" typeorm ", " typeorm-ts-node-commonjs ");
        *command += " -d " + shellQuoted(dataSource);
    }
    info.resolveCommand += ' ' + shellQuoted(migration);
}

}

ORMSchemaInfo TypeORMSchemaParser::read(const ORMProject &project, const std::stop_token &stop) const
{
    ProjectClasses classes(project.root, stop);
    if (classes.entityFiles().isEmpty())
        throw ORMSchemaParserError::noModelsFound(project.root);
    std::vector<ParsedEntity> entities = readEntities(classes, project, stop);
    const EntitiesByName byName = byClassName(entities);

    QList<TableInfo> tables, junctions;
    QSet<QString> unmanaged;
    for (ParsedEntity &entity : entities) {
        if (entity.isSynchronized) {
            resolveRelations(entity, byName);
            entity.addDeclaredIndexes();
        }
        if (entity.isSynchronized && !entity.table.columns.isEmpty())
            tables.append(entity.table);
        else
            unmanaged.insert(entity.table.name);
        for (const auto &[table, isSynchronized] : junctionTables(entity, byName)) {
            if (isSynchronized)
                junctions.append(table);
            else
                unmanaged.insert(table.name);
        }
    }
    if (tables.isEmpty())
        throw ORMSchemaParserError::noModelsFound(project.root);

    ORMSchemaInfo info = schemaInfo(tables + junctions, classes.entityFiles().first());
    info.owns = [unmanaged](const QString &name) { return !unmanaged.contains(name); };
    if (project.databaseType == DatabaseType::postgresql) {
        for (const TableInfo &table : std::as_const(info.tables))
            info.managedSchemas.insert(table.schema);
    }
    completeCommands(info, project.configPath);
    return info;
}
