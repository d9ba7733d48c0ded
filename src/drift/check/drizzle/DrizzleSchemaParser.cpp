#include "drift/check/drizzle/DrizzleSchemaParser.h"

#include "drift/check/drizzle/DrizzleKitExporter.h"
#include "drift/check/drizzle/PostgreSQLDDLParser.h"
#include "drift/check/source/ConfigOption.h"
#include "drift/check/source/SourceCode.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

#include <QDir>
#include <QRegularExpression>

namespace {

struct Configuration {
    QString schemaPath;
    QString casing = {};
    /// Patterns for the names of the tables that are the project's; all without any.
    QStringList tablesFilter = {};
};

void addFilesNamedIn(SourceTokens tokens, const QDir &folder, QStringList &files)
{
    for (const SourceToken &token : tokens) {
        addFilesNamedIn(token.children, folder, files);
        if (token.kind == SourceToken::Kind::string && QFileInfo(folder.filePath(token.value)).isFile())
            files << QDir::cleanPath(folder.absoluteFilePath(token.value));
    }
}

/// A path that is computed, as from `import.meta.url`, still names one file beside the configuration.
QString computedPath(const SourceCode &code, SourceTokens value)
{
    const QDir folder = QFileInfo(code.path()).dir();
    QStringList files;
    addFilesNamedIn(value, folder, files);
    for (const SourceTokens line : splitLines(code.tokens())) {
        if (value.size() == 1 && startsWith(line, { u"const", value[0].text, u"=" }))
            addFilesNamedIn(line, folder, files);
    }
    return files.size() == 1 ? files[0] : QString();
}

bool isOwnTable(const QString &name, const QStringList &patterns)
{
    bool isOwn = patterns.isEmpty() || std::ranges::all_of(patterns, [](auto &each) { return each.startsWith('!'); });
    for (const QString &pattern : patterns) {
        const bool isExclusion = pattern.startsWith('!');
        if (QRegularExpression::fromWildcard(pattern.sliced(isExclusion)).match(name).hasMatch())
            isOwn = !isExclusion;
    }
    return isOwn;
}

/// Any name may be given to either.
bool isConfiguration(const SourceCode &code)
{
    return QFileInfo(code.path()).fileName().startsWith(u"drizzle.config.")
        || sourceText(code.tokens()).contains(u"drizzle-kit") || !configOption(code.tokens(), u"dbCredentials").empty();
}

Configuration readConfigurationFile(const SourceCode &code)
{
    const SourceTokens schema = configOption(code.tokens(), u"schema");
    if (startsWith(schema, { u"[" }))
        throw ORMSchemaParserError::parseError(
            "Drizzle schema arrays are not supported; export through one schema entry point");
    const QString schemaPath = stringValue(schema).value_or(computedPath(code, schema));
    if (schemaPath.isEmpty())
        throw ORMSchemaParserError::parseError("drizzle.config must contain a literal schema path");
    const SourceTokens casing = configOption(code.tokens(), u"casing");
    if (!casing.empty() && !stringValue(casing))
        throw ORMSchemaParserError::parseError("drizzle.config must contain a literal casing");
    // `introspect` has one too, of other values.
    const QString name = stringValue(casing).value_or("");
    Configuration configuration { schemaPath, name == u"snake_case" || name == u"camelCase" ? name : QString(),
                                  stringItems(configOption(code.tokens(), u"tablesFilter")) };
    // drizzle-kit keeps its own table where `migrations: { table: "log", schema: "public" }` says.
    if (const SourceTokens migrations = configOption(code.tokens(), u"migrations"); startsWith(migrations, { u"{" })) {
        if (const auto table = stringValue(SourceArguments(migrations[0].children, u":")[u"table"]))
            configuration.tablesFilter << '!' + *table;
    }
    return configuration;
}

Configuration readConfiguration(const ORMProject &project)
{
    const QDir root(project.root);
    const QString configPath = project.configPath.isEmpty() ? "drizzle.config.ts" : project.configPath;
    const QFileInfo file(QDir::cleanPath(root.filePath(configPath)));
    if (file.isFile()) {
        const SourceCode code = SourceCode::read(file.filePath(), SourceLanguage::typeScript);
        return isConfiguration(code) ? readConfigurationFile(code) : Configuration { configPath };
    }
    for (const char *candidate : { "src/schema/index.ts", "src/db/schema.ts", "src/schema.ts", "db/schema.ts",
                                   "drizzle/schema.ts", "schema.ts" }) {
        if (root.exists(candidate))
            return { candidate };
    }
    throw ORMSchemaParserError::fileNotFound(file.filePath());
}

}

QCoro::Task<ORMSchemaInfo> DrizzleSchemaParser::parse(ORMProject project, std::stop_token stop) const
{
    if (project.databaseType != DatabaseType::postgresql)
        throw ORMSchemaParserError::parseError("Drizzle drift currently supports PostgreSQL only");
    const Configuration configuration
        = co_await asTask(runInBackground([project] { return readConfiguration(project); }));
    const DrizzleKitExport exported
        = co_await DrizzleKitExporter::exportSQL(configuration.schemaPath, project, configuration.casing, stop);

    ORMSchemaInfo info { .ormName = ormName,
                         .schemaFilePath = exported.schemaPath,
                         .resolveCommand = resolveCommand,
                         .pullCommand = pullCommand,
                         .sourceVersion = exported.version };
    info.tables
        = co_await asTask(runInBackground([sql = exported.sql] { return PostgreSQLDDLParser::parseSchema(sql); }));
    for (const TableInfo &table : std::as_const(info.tables))
        info.managedSchemas.insert(table.schema);
    info.owns = [patterns = configuration.tablesFilter](const QString &name) { return isOwnTable(name, patterns); };
    co_return info;
}
