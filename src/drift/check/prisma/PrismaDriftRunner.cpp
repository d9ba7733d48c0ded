#include "drift/check/prisma/PrismaDriftRunner.h"

#include "platform/files/Files.h"
#include "platform/UUID.h"
#include "platform/process/CLIProcess.h"
#include "platform/text/Characters.h"
#include "platform/text/Redaction.h"

#include <QDir>
#include <QRegularExpression>

namespace {

constexpr auto temporaryFileFailed = "Brindle could not create the private temporary Prisma configuration.";

QProcessEnvironment baseEnvironment(const QString &temporaryFolder)
{
    static const QRegularExpression handedOn("^(PATH|HOME|LANG|SSL_CERT_FILE|SSL_CERT_DIR|NODE_EXTRA_CA_CERTS|LC_.*)$");
    const auto own = QProcessEnvironment::systemEnvironment();
    QProcessEnvironment environment;
    for (const QString &name : own.keys().filter(handedOn))
        environment.insert(name, own.value(name));
    environment.insert("TMPDIR", temporaryFolder);
    return environment;
}

/// The project's .env must not be able to make the verified program load other code.
bool mayComeFromProject(const QString &variable)
{
    static const QRegularExpression name(R"(^[A-Za-z_][A-Za-z0-9_]*\z)");
    static const QRegularExpression steering("^(PATH$|NODE_|LD_|PRISMA_.*(?<!_URL)$)");
    return name.match(variable).hasMatch() && !steering.match(variable).hasMatch();
}

QCoro::Task<> verifyVersion(ChildProcess prisma, QString expected, std::stop_token stop)
{
    static const QRegularExpression version(R"(\d+\.\d+\.\d+(?:\+[0-9A-Za-z.-]+)?)");
    prisma.arguments << "--version";
    prisma.stdoutLimit = 64 << 10;
    const auto answer = co_await runCLIProcess(prisma, stop);
    const QString actual = version.match(answer.standardOutput).captured();
    if (answer.exitCode != 0 || actual.isEmpty())
        throw PrismaDriftError("The local Prisma CLI version probe failed.");
    if (actual != expected)
        throw PrismaDriftError("The verified Prisma package is " + expected + ", but the CLI reported " + actual + '.');
}

QCoro::Task<> verifyOptions(ChildProcess diff, std::stop_token stop, QStringList needed)
{
    static const QRegularExpression option("--[a-z0-9-]+");
    diff.arguments << "--help";
    diff.stdoutLimit = 1 << 20;
    const auto answer = co_await runCLIProcess(diff, stop);
    for (const QRegularExpressionMatch &offered : option.globalMatch(answer.standardOutput))
        needed.removeAll(offered.captured());
    if (answer.exitCode != 0 || !needed.isEmpty())
        throw PrismaDriftError("This Prisma CLI does not expose the required read-only migrate diff options.");
}

/// In place of the project's own configuration, which is code that nobody has agreed to run.
QString writeConfiguration(const QString &folder, const QString &schemaPath)
{
    const QString path = folder + "/prisma.config.mjs";
    try {
        writeFileAtomically(path, [&schemaPath](QFileDevice &file) {
            file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
            file.write("export default {\n  schema: " + jsonBytes(schemaPath)
                       + ",\n  datasource: { url: process.env.BRINDLE_PRISMA_DATABASE_URL },\n};");
        });
    } catch (const FileError &) {
        throw PrismaDriftError(temporaryFileFailed);
    }
    return path;
}

/// Nothing when schema and database agree.
std::optional<QString> driftSQL(const ChildProcess::Result &diff)
{
    static const QRegularExpression statement(R"((?m)^[ \t]*+(?!--)\S)");
    switch (diff.exitCode) {
    case 0: return std::nullopt;
    case 1: {
        const QString said = firstCharacters(redactSecrets(diff.standardError + diff.standardOutput), 1000).trimmed();
        throw PrismaDriftError(said.isEmpty() ? "Prisma migrate diff failed." : said);
    }
    case 2: {
        if (!diff.standardOutput.isValidUtf8())
            throw PrismaDriftError("Prisma returned output that Brindle could not decode safely.");
        const QString sql = QString::fromUtf8(diff.standardOutput).trimmed();
        if (!sql.contains(statement))
            throw PrismaDriftError("Prisma reported drift without executable SQL evidence.");
        return sql;
    }
    default:
        throw PrismaDriftError(QString("Prisma migrate diff exited unexpectedly with status %1.").arg(diff.exitCode));
    }
}

}

QCoro::Task<PrismaDriftReport> PrismaDriftRunner::run(PrismaProjectContext context, ResolvedPrismaCLI cli,
                                                      std::stop_token stop)
{
    const QString folder = QDir::temp().filePath("Brindle-Prisma-" + uuidText(QUuid::createUuid()));
    if (!QDir().mkdir(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner))
        throw PrismaDriftError(temporaryFileFailed);
    const auto removeFolder = qScopeGuard([&folder] { removeTemporaryItem(folder); });

    ChildProcess prisma { .executable = cli.nodePath,
                          .arguments = { cli.entryPoint },
                          .environment = baseEnvironment(folder),
                          .workingDirectory = folder };
    co_await verifyVersion(prisma, cli.version, stop);

    prisma.arguments << "migrate" << "diff";
    if (cli.version.startsWith("7.")) {
        co_await verifyOptions(prisma, stop, { "--from-config-datasource", "--to-schema" });
        prisma.arguments += { "--from-config-datasource",
                              "--to-schema",
                              context.schemaPath,
                              "--script",
                              "--exit-code",
                              "--config",
                              writeConfiguration(folder, context.schemaPath) };
        prisma.environment.insert("BRINDLE_PRISMA_DATABASE_URL", context.datasourceURL);
    } else {
        co_await verifyOptions(prisma, stop, { "--from-schema-datasource", "--to-schema-datamodel" });
        prisma.arguments += { "--from-schema-datasource", context.schemaPath, "--to-schema-datamodel",
                              context.schemaPath,         "--script",         "--exit-code" };
        for (const auto &[name, value] : context.datasourceEnvironment.asKeyValueRange()) {
            if (mayComeFromProject(name))
                prisma.environment.insert(name, value);
        }
    }
    const auto sql = driftSQL(co_await runCLIProcess(prisma, stop));
    using Status = PrismaDriftReport::Status;
    co_return { sql ? Status::drift : Status::inSync, sql, cli.version, context.defaultSchema() };
}
