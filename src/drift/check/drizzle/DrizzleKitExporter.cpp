#include "drift/check/drizzle/DrizzleKitExporter.h"

#include "drift/check/ProjectEnvironment.h"
#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/process/CLIProcess.h"
#include "platform/process/Shell.h"
#include "platform/text/Redaction.h"

#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QVersionNumber>

namespace {

/// Empty for a folder that holds no such package.
QString entryFile(const QString &package)
{
    try {
        const Json programs = parseJson(readProjectFile(package + "/package.json").value()).at("bin");
        const QString entry = (programs.is_object() ? programs.at("drizzle-kit") : programs).get<QString>();
        const QString path = QDir::cleanPath(package + '/' + entry);
        return path.startsWith(package + '/') && QFileInfo(path).isFile() ? path : QString();
    } catch (const std::exception &) {
        return {};
    }
}

/// A workspace keeps its packages in a folder above the project.
QString locateBinary(const QString &projectRoot)
{
    for (QString folder = QDir::cleanPath(projectRoot); folder.size() > 1; folder = QFileInfo(folder).path()) {
        if (const QString entry = entryFile(folder + "/node_modules/drizzle-kit"); !entry.isEmpty())
            return entry;
    }
    throw DrizzleKitExportError("Project-local drizzle-kit was not found. Install it in this project and try again.");
}

QProcessEnvironment sanitizedEnvironment(const ORMProject &project)
{
    static const QRegularExpression withheld(
        "^(DYLD_|XCTest|XCInject|LLVM_PROFILE)|(?i)PASSWORD|SECRET|TOKEN|API_KEY|DATABASE_URL|DB_URL|DATABASE.*_URL$");
    QProcessEnvironment environment = projectEnvironment(project.variables);
    for (const QString &name : environment.keys().filter(withheld))
        environment.remove(name);
    return environment;
}

DrizzleKitExportError commandFailed(const ChildProcess::Result &run, const QString &version)
{
    if (const auto number = QVersionNumber::fromString(version);
        !number.isNull() && number < QVersionNumber(0, 30, 1)) {
        return DrizzleKitExportError("drizzle-kit " + version
                                     + " cannot export a schema. Update it in this project to 0.30.1 or newer.");
    }
    // The reason comes last, but for the stack that it was found in.
    static const QRegularExpression stack(
        R"((?m)^ +at .*\n?|^Require stack:\n(?:- .*\n?)*+|^  requireStack: .*\n(?:    .*\n|  \].*\n)*+)");
    const QByteArray said = run.standardOutput + run.standardError;
    const QString text = said.isValidUtf8() ? maskSecrets(stripANSIEscapes(said)).remove(stack).trimmed().right(1000)
                                            : "exit code " + QString::number(run.exitCode);
    return DrizzleKitExportError("drizzle-kit export failed: " + text);
}

QString validatedOutput(const ChildProcess::Result &run, const QString &version = "unknown")
{
    if (run.exitCode != 0)
        throw commandFailed(run, version);
    if (!run.standardOutput.isValidUtf8())
        throw DrizzleKitExportError("drizzle-kit returned invalid UTF-8 output.");
    return QString::fromUtf8(run.standardOutput);
}

/// Before them stands what the schema itself prints while it is loaded.
QString statementsIn(const QString &output)
{
    static const QRegularExpression first(
        R"((?m)^CREATE (SCHEMA|TYPE|TABLE|SEQUENCE|ROLE|POLICY|VIEW|MATERIALIZED VIEW|(UNIQUE )?INDEX) )");
    const qsizetype start = output.indexOf(first);
    return start < 0 ? QString() : output.sliced(start);
}

QString extractVersion(const QString &output)
{
    static const QRegularExpression version(R"(\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?)");
    const auto match = version.match(output);
    return match.hasMatch() ? match.captured() : "unknown";
}

}

QCoro::Task<DrizzleKitExport> DrizzleKitExporter::exportSQL(QString schemaPath, ORMProject project, QString casing,
                                                            std::stop_token stop)
{
    const QString entry = locateBinary(project.root);
    const QProcessEnvironment environment = sanitizedEnvironment(project);
    const auto node = co_await findInLoginShell("node", stop, project.root, environment);
    if (!node)
        throw DrizzleKitExportError("Node.js was not found in your login shell. Install Node.js and try again.");

    ChildProcess kit { .executable = *node,
                       .arguments = { entry, "--version" },
                       .environment = environment,
                       .workingDirectory = project.root,
                       .stdoutLimit = 64 << 10 };
    const QString version = extractVersion(validatedOutput(co_await runCLIProcess(kit, stop)));

    const QTemporaryDir migrations;
    kit.arguments = { entry, "export", "--dialect=postgresql", "--schema=" + schemaPath };
    // The export pays no heed to the casing; a first migration is the same SQL, and does.
    if (!casing.isEmpty()) {
        if (!migrations.isValid()) // it would write into the project
            throw DrizzleKitExportError("drizzle-kit export failed: " + migrations.errorString());
        kit.arguments[1] = "generate";
        kit.arguments << "--casing=" + casing << "--out=" + migrations.path();
    }
    kit.stdoutLimit = 16 << 20;
    const auto run = co_await runCLIProcess(kit, stop);
    QString sql = statementsIn(validatedOutput(run, version));
    if (!casing.isEmpty()) {
        const QStringList names = QDir(migrations.path()).entryList({ "*.sql" });
        sql = names.isEmpty() ? QString() : readSourceText(migrations.filePath(names.first()));
    }
    if (!sql.trimmed().isEmpty())
        co_return { sql, version, schemaPath };
    // It exits with 0 even when it cannot load the schema.
    if (!(run.standardError + run.standardOutput).trimmed().isEmpty())
        throw commandFailed(run, version);
    throw DrizzleKitExportError("drizzle-kit returned an empty schema export.");
}
