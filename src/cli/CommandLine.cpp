#include "cli/CommandLine.h"

#include "cli/Console.h"
#include "cli/Launcher.h"
#include "cli/Opening.h"
#include "platform/process/ChildProcess.h"
#include "wire/CLIToolLink.h"
#include "wire/MCPInstaller.h"

#include <QCommandLineParser>
#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>

using namespace std::chrono_literals;

namespace {

constexpr auto description = R"(Opens a project's database in Brindle. It runs none of the project's code.

  brin [FOLDER]     a project of Prisma, Drizzle, Laravel, Rails, Django, TypeORM, Knex or Sequelize
  brin URL          postgresql://…, mysql://… or mongodb://…
  brin FILE         an SQLite file
  brin mcp install|uninstall|status [CLIENT]
                    enters Brindle's MCP server in AI clients, takes it out, or looks)";

ExitCode wrongUsage(const QString &text)
{
    printFailure(text + " See brin --help.");
    return ExitCode::wrongUsage;
}

ExitCode report(const CLIToolLink::Outcome &outcome)
{
    for (const QString &line : (outcome.title + '\n' + outcome.text).split('\n'))
        outcome.succeeded ? printLine(line) : printFailure(line);
    return outcome.succeeded ? ExitCode::done : ExitCode::failed;
}

ExitCode runMCPCommand(const QStringList &words)
{
    const MCPInstaller installer(QDir::homePath(), QCoreApplication::applicationDirPath());
    const QMap<QString, decltype(&MCPInstaller::install)> actions { { "install", &MCPInstaller::install },
                                                                    { "uninstall", &MCPInstaller::uninstall },
                                                                    { "status", &MCPInstaller::status } };
    if (!actions.contains(words.value(0)) || words.size() > 2)
        return wrongUsage("After mcp comes install, uninstall or status, and at most one client.");

    auto clients = installer.clients();
    if (words.size() == 2) {
        const auto named = installer.client(words[1]);
        if (!named) {
            QStringList keywords;
            for (const auto &client : clients)
                keywords.append(client.keyword());
            return wrongUsage(QString("The clients are %1.").arg(keywords.join(", ")));
        }
        clients = { *named };
    }
    const auto results = (installer.*actions[words[0]])(clients);
    const bool hasNoClient = std::ranges::all_of(
        results, [](const auto &result) { return result.status == MCPInstaller::ClientStatus::notInstalled; });
    ExitCode code = words[0] == "install" && hasNoClient ? ExitCode::failed : ExitCode::done;
    for (const auto &result : results) {
        const bool hasFailed = result.status == MCPInstaller::ClientStatus::failed;
        (hasFailed ? printFailure : printLine)(result.name.leftJustified(16) + result.statusText());
        code = hasFailed ? ExitCode::failed : code;
    }
    return code;
}

/// Asked of Node.js itself: what a version manager puts on the PATH is a link to the manager.
std::optional<QString> findNode(const QString &projectRoot)
{
    // A project could put its own "node" into these.
    QStringList folders = qEnvironmentVariable("PATH").split(':');
    folders.removeIf(
        [](const QString &folder) { return !folder.startsWith('/') || folder.contains("/node_modules/"); });
    if (folders.isEmpty())
        return std::nullopt;
    const ChildProcess node { .executable = QStandardPaths::findExecutable("node", folders),
                              .arguments = { "-p", "process.execPath" },
                              .timeout = 10s,
                              .workingDirectory = projectRoot };
    try {
        const auto result = node.run().result();
        const QString path = QFile::decodeName(result.standardOutput.trimmed());
        return result.exitCode == 0 && path.startsWith('/') ? std::optional(path) : std::nullopt;
    } catch (const ChildProcessError &) {
        return std::nullopt;
    }
}

void addNodePath(CLIConnectRequest &request)
{
    if (const auto node = findNode(request.projectRoot.value_or("."))) {
        request.prismaContext->nodePath = *node;
    } else {
        request.prismaContext.reset();
        request.prismaContextError = "Node.js was not found on the PATH.";
    }
}

/// Brindle outlives this project, and another project's commands, those in its terminal too, would inherit its address.
QProcessEnvironment withoutProjectVariables(QProcessEnvironment environment, const OpenOptions &options)
{
    static const QRegularExpression addressName(
        "^(DATABASE|DB|POSTGRES|MYSQL)_|^PG(HOST|PORT|USER|PASSWORD|DATABASE)$");
    for (const QString &name : environment.keys()) {
        if (name.contains(addressName) || name == options.urlVariable || environmentVariableNames.contains(name))
            environment.remove(name);
    }
    return environment;
}

ExitCode openDatabase(const QCommandLineParser &parser)
{
    const auto valueOf = [&parser](const QString &name) {
        return parser.isSet(name) ? std::optional(parser.value(name)) : std::nullopt;
    };
    const OpenOptions options { parser.positionalArguments().value(0, "."), valueOf("url"), valueOf("url-env"),
                                valueOf("config") };
    if (parser.positionalArguments().size() > 1)
        return wrongUsage("Name one folder, URL or file.");
    if (options.url && options.urlVariable)
        return wrongUsage("Use --url or --url-env, not both.");

    const auto environment = QProcessEnvironment::systemEnvironment();
    CLIConnectRequest request = connectRequestFor(options, environment);
    for (const QString &line : summaryOf(request))
        printLine(line);
    if (parser.isSet("dry-run"))
        return ExitCode::done;
    if (!parser.isSet("yes") && !canAsk()) {
        printFailure("No terminal to ask on. Add --yes.");
        return ExitCode::wrongUsage;
    }
    if (!parser.isSet("yes") && !ask("Open in Brindle?"))
        return ExitCode::failed;

    if (request.prismaContext)
        addNodePath(request);
    SocketCall call = reachBrindle(QCoreApplication::applicationDirPath() + "/Brindle",
                                   withoutProjectVariables(environment, options));
    call.send(request);
    call.waitForReply(35s);
    const auto reply = call.reply<CLIConnectResponse>();
    if (!reply || !reply->success)
        throw Error(reply && reply->error ? *reply->error : "Brindle did not answer.");
    printLine(QString("Opened %1 in Brindle.").arg(request.database.isEmpty() ? request.host : request.database));
    return ExitCode::done;
}

}

ExitCode runCommandLine(const QStringList &arguments)
{
    QCommandLineParser parser;
    parser.setApplicationDescription(description);
    parser.addPositionalArgument("target", "A project's folder, a URL or an SQLite file. Without one, this folder.",
                                 "[target]");
    parser.addOptions({
        { "url", "Use this address for the project.", "URL" },
        { "url-env", "Use the address in this variable.", "NAME" },
        { "config", "Read this file of the project's ORM.", "FILE" },
        { { "y", "yes" }, "Do not ask." },
        { "dry-run", "Show what was found, and end." },
        { "install-cli", "Link brin into a folder on the PATH." },
        { "uninstall-cli", "Remove that link." },
        { "version", "Show the version." },
        { { "h", "help" }, "Show this help." },
    });
    if (!parser.parse(arguments))
        return wrongUsage(parser.errorText());
    if (parser.isSet("help"))
        parser.showHelp();
    if (parser.isSet("version"))
        parser.showVersion();

    if (parser.isSet("install-cli") || parser.isSet("uninstall-cli")) {
        const CLIToolLink link(QDir::homePath(), QCoreApplication::applicationDirPath());
        return report(parser.isSet("install-cli") ? link.installCLITool() : link.uninstallCLITool());
    }
    try {
        const QStringList words = parser.positionalArguments();
        return words.value(0) == "mcp" ? runMCPCommand(words.mid(1)) : openDatabase(parser);
    } catch (const std::exception &error) {
        printFailure(errorMessage(error));
        return ExitCode::failed;
    }
}
