#include "drift/check/eloquent/EloquentSchemaParser.h"

#include "drift/check/eloquent/Evaluator.h"
#include "drift/check/eloquent/MigrationReplay.h"
#include "drift/check/source/SourceCode.h"
#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

#include <QDir>
#include <QRegularExpression>

namespace {

QStringList migrationFiles(const QString &folder)
{
    const QFileInfo info(folder);
    if (!info.exists())
        throw ORMSchemaParserError::fileNotFound(folder);
    if (!info.isDir() || !info.isReadable())
        throw ORMSchemaParserError::parseError("Cannot list " + folder);
    QStringList names = QDir(folder).entryList({ "*.php" }, QDir::Files | QDir::CaseSensitive, QDir::NoSort);
    names.sort();
    return names;
}

bool isBeforeLaravel11(const QString &root)
{
    static const QRegularExpression requirement(R"("laravel\\?/framework"\s*:\s*"[^"\d]*(\d+))");
    const QString manifest = root + "/composer.json";
    if (!QFileInfo::exists(manifest))
        return false;
    const auto version = requirement.match(readSourceText(manifest));
    return version.hasMatch() && version.captured(1).toInt() < 11;
}

/// Those that `artisan schema:dump` wrote down in place of the migrations that made them.
QStringList squashedTables(const QString &root)
{
    static const QRegularExpression creation(R"(^CREATE TABLE (?:IF NOT EXISTS )?(?:public\.)?["`]?(\w+))",
                                             QRegularExpression::MultilineOption);
    static const QRegularExpression ofTests("(^|[-_])test");
    const QDir folder(root + "/database/schema");
    QStringList names;
    for (const QString &file : folder.entryList({ "*.sql", "*.dump" }, QDir::Files)) {
        if (file.contains(ofTests))
            continue;
        const QString text = readProjectFile(folder.filePath(file)).value_or("");
        for (const QRegularExpressionMatch &match : creation.globalMatch(text))
            names << match.captured(1);
    }
    names.removeAll("migrations");
    return names;
}

}

ORMSchemaInfo EloquentSchemaParser::read(const ORMProject &project, const std::stop_token &stop) const
{
    const QString folder = QDir(project.root).filePath("database/migrations");
    eloquent::SchemaDraft schema { .dialect = project.databaseType,
                                   .isBeforeLaravel11 = isBeforeLaravel11(project.root),
                                   .configFolder = QDir(project.root).filePath("config") };
    for (const QString &name : squashedTables(project.root))
        schema.disown(name);
    for (const QString &name : migrationFiles(folder)) {
        throwIfStopped(stop);
        schema.mayPredateLaravel11 = name.startsWith(u"20") && name < QString("2024_03");
        try {
            applyMigration(SourceCode::read(folder + '/' + name, SourceLanguage::php), schema);
        } catch (const eloquent::Unknowable &reason) {
            schema.doubtAll(errorMessage(reason) + " in " + name);
        }
    }

    QList<TableInfo> tables;
    for (auto &[name, table] : schema.tables) {
        if (name.contains('.')) {
            table.schema = name.section('.', 0, -2);
            table.name = name.section('.', -1);
        }
        tables.append(std::move(table));
    }
    if (tables.isEmpty() && schema.partlyKnownTables.isEmpty() && schema.unknownNames.isEmpty())
        throw ORMSchemaParserError::noModelsFound(folder);
    ORMSchemaInfo info = schemaInfo(std::move(tables), folder);
    info.partlyKnownTables = schema.partlyKnownTables;
    info.optionalTables = schema.optionalTables;
    // Where a table's name is unknown, any table may be that one.
    if (!schema.unknownNames.isEmpty())
        info.notes << "Tables that only your database has are not reported, because a migration creates tables whose "
                      "names do not stand in it.";
    info.owns = [dropped = schema.droppedTables, knowsAll = schema.unknownNames.isEmpty()](const QString &name) {
        return knowsAll || dropped.contains(name);
    };
    return info;
}
