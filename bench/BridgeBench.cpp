// What an agent waits for: the start of the companions, and a query through brindle-mcp beside the engine alone and beside psql.

#include "Measuring.h"
#include "bridge/CLISocketServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"
#include "wire/SocketCall.h"

#include <QCoreApplication>
#include <QProcess>

namespace {

/// Unlike `eventually` it sleeps exactly until the next event.
void runUntil(const std::function<bool()> &condition)
{
    while (!condition())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

class MCPProgram : public QProcess {
public:
    MCPProgram() { start(TestRun::buildFolder() + "/brindle-mcp", QStringList()); }
    ~MCPProgram() override
    {
        closeWriteChannel();
        waitForFinished();
    }

    void ask(const char *method, const Json &params)
    {
        write(jsonBytes({ { "jsonrpc", "2.0" }, { "id", 1 }, { "method", method }, { "params", params } }) + '\n');
        runUntil([this] { return canReadLine() || state() == NotRunning; });
        if (const QByteArray line = readLine(); parseJson(line).at("result").value("isError", false))
            throw Error(line);
    }
};

double firstAnswer()
{
    std::optional<MCPProgram> program;
    return millisecondsOf([&] { program.emplace().ask("initialize", Json::object()); });
}

double dryRun(const QString &project)
{
    QProcess brin;
    const double time = millisecondsOf([&] {
        brin.start(TestRun::buildFolder() + "/brin", { project, "--dry-run" });
        brin.waitForFinished();
    });
    if (brin.exitCode() != 0)
        throw Error(brin.readAllStandardError());
    return time;
}

void measureQuery(const SQLTestDatabase &database)
{
    const auto timeOf = [](auto start) {
        return [start] {
            return millisecondsOf([&] {
                const auto task = asTask(start());
                runUntil([&task] { return task.isReady(); });
            });
        };
    };
    MCPProgram program;
    const Json call = { { "name", "execute_query" }, { "arguments", { { "sql", "SELECT 1" } } } };
    const QList<double> times
        = mediansInTurn({
                            timeOf([&] { return database.engine->execute("SELECT 1"); }),
                            timeOf([&] { return database.engine->executeReadOnly("SELECT 1"); }),
                            [&] { return millisecondsOf([&] { program.ask("tools/call", call); }); },
                            [&] { return millisecondsOf([&] { PostgreSQLServer::psql(database, "SELECT 1"); }); },
                        },
                        51);

    printHeading("SELECT 1 on PostgreSQL, with writes off");
    printFigure("through the engine", times[0], "ms");
    printFigure("through the engine's read-only road", times[1], "ms");
    printFigure("through brindle-mcp", times[2], "ms", Aim::atMost, times[1] + 2);
    printFigure("psql -c", times[3], "ms", Aim::atLeast, times[2]);
}

/// The longest time for which the main thread did not come back to its events.
double longestStallUnderLoad()
{
    std::atomic_bool isDone = false;
    const std::jthread clients([&isDone] {
        std::vector<SocketCall> calls;
        const MCPToolRequest large { "execute_query",
                                     { { "sql", { QString("SELECT generate_series(1, 20000) LIMIT ALL") } } } };
        for (int count = 0; count < 50; ++count)
            calls.emplace_back(SocketCall::connect().value()).send(IPCMessage::carrying(large));
        calls.emplace_back(SocketCall::connect().value()).send(std::string(SocketThread::longestLine - 2, 'x'));
        for (SocketCall &call : calls)
            call.waitForReply(std::chrono::minutes(1));
        isDone = true;
    });
    QTimer beat;
    beat.start(1);
    double longest = 0;
    while (!isDone)
        longest
            = std::max(longest, millisecondsOf([] { QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents); }));
    return longest;
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QCoreApplication application(argc, argv);

    printHeading("From the start of the program");
    printFigure("the first answer of brindle-mcp", mediansInTurn({ firstAnswer }, 21)[0], "ms", Aim::atMost, 25);
    const QString project = TestRun::makeFolder();
    writeFileAtomically(project + "/knexfile.js", "module.exports = { client: 'pg', connection: process.env.URL }");
    writeFileAtomically(project + "/.env", "URL=postgres://ann:secret@localhost/shop");
    printFigure("brin --dry-run", mediansInTurn({ [&] { return dryRun(project); } }, 21)[0], "ms", Aim::atMost, 25);

    const SQLTestDatabase database(DatabaseType::postgresql);
    ConnectionManager connections;
    wait(connections.connect(database.connection, { { database.password } }));
    DriftChecker drift([&](const QUuid &id) { return connections.engineOf<DatabaseEngine>(id); });
    CLIConnectionHandler handler(connections, drift);
    CLISocketServer server(connections, handler, drift);
    server.start();
    measureQuery(database);

    printHeading("50 clients with 20,000 rows each, and a line of 16 MiB");
    printFigure("the main thread's longest stall", longestStallUnderLoad(), "ms", Aim::atMost, 16);
}
