#include "drift/check/eloquent/EloquentSchemaParser.h"

#include "cli/ProjectFolder.h"
#include "drift/check/eloquent/Evaluator.h"
#include "drift/check/eloquent/MigrationReplay.h"
#include "drift/check/eloquent/PackageTables.h"
#include "drift/check/source/SourceCode.h"
#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

#include <QDir>
#include <QRegularExpression>

namespace {

/// Those of the project's own packages, whose providers say `loadMigrationsFrom(__DIR__ . '/../migrations')`.
QStringList packageFolders(const QString &root, const std::stop_token &stop)
{
    static const QRegularExpression load(
        R"re(\bloadMigrationsFrom\(\s*(?:realpath\()?\s*__DIR__\s*\.\s*['"]([^'"]+)['"]\s*\))re");
    const auto isProvider = [](const QString &path) { return path.endsWith(u"Provider.php"); };
    QStringList folders;
    for (const QString &path : findSourceFiles(root, { "vendor", "node_modules", "tests" }, isProvider, stop)) {
        const QString text = readProjectFile(path).value_or("");
        for (const QRegularExpressionMatch &match : load.globalMatch(text))
            folders << QDir::cleanPath(QFileInfo(path).path() + match.captured(1));
    }
    return folders;
}

/// The paths by the names, whose order holds across all folders.
QMap<QString, QString> migrationFiles(const QString &folder, const QStringList &furtherFolders)
{
    const QFileInfo info(folder);
    if (!info.exists())
        throw ORMSchemaParserError::fileNotFound(folder);
    if (!info.isDir() || !info.isReadable())
        throw ORMSchemaParserError::parseError("Cannot list " + folder);
    QMap<QString, QString> paths;
    for (const QString &each : QStringList { folder } + furtherFolders) {
        for (const QString &name : QDir(each).entryList({ "*.php" }, QDir::Files | QDir::CaseSensitive, QDir::NoSort))
            paths.insert(name, each + '/' + name);
    }
    return paths;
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

struct TableNames {
    QString prefix;
    /// Laravel's own table.
    QString migrations = "migrations";
};

TableNames configuredNames(const ORMProject &project)
{
    TableNames names;
    const QString file = project.root + "/config/database.php";
    if (!QFileInfo::exists(file))
        return names;
    const auto item = [](SourceTokens list, const QString &key) {
        return startsWith(list, { u"[" }) ? SourceArguments(list[0].children, u"=>")[key] : SourceTokens();
    };
    const auto text = [&project](SourceTokens value) {
        if (!startsWith(value, { u"env", u"(" }))
            return stringValue(value);
        const SourceArguments arguments(value[1].children, u":");
        ProjectFolder folder(project.root, project.variables);
        folder.chooseVariablesAsLaravel();
        const auto set = folder.variable(stringValue(arguments.at(0)).value_or(""));
        return set == "null" ? std::nullopt : set ? set : stringValue(arguments.at(1));
    };
    const SourceCode code = SourceCode::read(file, SourceLanguage::php);
    const SourceTokens tokens = code.tokens();
    SourceTokens all(std::ranges::find(tokens, QStringView(u"return"), &SourceToken::text), tokens.end());
    all = all.subspan(std::min<size_t>(1, all.size()));

    const SourceTokens connection = item(item(all, "connections"), eloquent::driverName(project.databaseType));
    names.prefix = text(item(connection, "prefix")).value_or("");
    const SourceTokens migrations = item(all, "migrations"), table = item(migrations, "table"); // since Laravel 11
    names.migrations = text(table.empty() ? migrations : table).value_or(names.migrations);
    return names;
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
    const QString root = QDir::cleanPath(project.root), folder = root + "/database/migrations";
    eloquent::SchemaDraft schema { .dialect = project.databaseType,
                                   .isBeforeLaravel11 = isBeforeLaravel11(project.root),
                                   .configFolder = QDir(project.root).filePath("config") };
    const auto [prefix, migrations] = configuredNames(project);
    for (const QString &name : squashedTables(project.root))
        schema.disown(name.startsWith(prefix) ? name.sliced(prefix.size()) : name);
    const QMap<QString, QString> files = migrationFiles(folder, packageFolders(root, stop));
    for (const auto &[name, path] : files.asKeyValueRange()) {
        throwIfStopped(stop);
        schema.mayPredateLaravel11 = name.startsWith(u"20") && name < QString("2024_03");
        try {
            applyMigration(SourceCode::read(path, SourceLanguage::php), schema);
        } catch (const eloquent::Unknowable &reason) {
            schema.doubtAll(errorMessage(reason) + " in " + name);
        }
    }

    const eloquent::OthersTables others = eloquent::tablesOfOthers(root, files.values(), stop);
    const auto concede = [&schema](const QString &name, const QString &owner) {
        schema.concede(name, "the migrations of " + owner + ", which are not read");
    };
    for (const auto &[name, owner] : others.created.asKeyValueRange()) {
        if (!schema.table(name))
            concede(name, owner);
    }
    for (const auto &[name, owner] : others.altered.asKeyValueRange())
        concede(name, owner);
    for (const QString &owner : others.unnamed)
        schema.createUnnamed(owner);
    schema.addPrefix(prefix);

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
    info.unknownRename = schema.unknownRename;
    info.optionalTables = schema.optionalTables;
    // Where a table's name is unknown, any table may be that one.
    if (!schema.unknownNames.isEmpty())
        info.notes << "Tables that only your database has are not reported, because a migration creates tables whose "
                      "names do not stand in it.";
    info.owns
        = [dropped = schema.droppedTables, knowsAll = schema.unknownNames.isEmpty(), itsOwn = prefix + migrations](
              const QString &name) { return name != itsOwn && (knowsAll || dropped.contains(name)); };
    return info;
}
