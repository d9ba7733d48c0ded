// The window as `brin` and the built `brindle-mcp` meet it.

#include "AppTest.h"

#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "support/SQLTestDatabase.h"
#include "support/SSHServer.h"
#include "wire/ConnectRecords.h"
#include "wire/MCPServerConfig.h"
#include "wire/SocketCall.h"
#include "wire/SocketPath.h"

#include <QApplication>
#include <QProcess>

namespace {

QString mcpProgram() { return TestRun::buildFolder() + "/brindle-mcp"; }

/// `brindle-mcp`, line by line.
class MCPProgram : public QProcess {
public:
    explicit MCPProgram(QProcess *reader = nullptr)
    {
        if (reader)
            setStandardOutputProcess(reader);
        start(mcpProgram(), QStringList());
    }

    void send(Json message)
    {
        message["jsonrpc"] = "2.0";
        write(jsonBytes(message) + '\n');
    }

    void call(int id, const QString &tool, const Json &arguments = Json::object())
    {
        send({ { "id", id },
               { "method", "tools/call" },
               { "params", { { "name", tool }, { "arguments", arguments } } } });
    }

    /// "ID: TEXT"
    std::string nextAnswer()
    {
        // With the sanitizers a long message alone keeps a busy machine at work for a minute.
        EXPECT_TRUE(eventually([this] { return canReadLine(); }, 180'000));
        const Json message = parseJson(readLine());
        return message.at("id").dump() + ": " + message.at("result").at("content").at(0).at("text").get<std::string>();
    }

    bool endsWell()
    {
        return eventually([this] { return state() == NotRunning; }) && exitStatus() == NormalExit && exitCode() == 0;
    }
};

struct ExpectedCall {
    QString tool;
    Json arguments;
    std::string partOfAnswer;
    bool isError = false;
};

class Companions : public AppTest {
protected:
    static void save(const TestDatabase &database)
    {
        KeyRing::use();
        wait(ConnectionSecrets::store(database.connection, { database.password }));
        ConnectionManager().saveConnection(database.connection);
    }

    /// Also checks that the calls use every listed tool with every listed argument, and nothing else.
    static void runWithOfficialClient(const QString &mode, const QList<ExpectedCall> &expected)
    {
        Json calls = Json::array();
        std::map<QString, std::set<std::string>> used, listed;
        for (const ExpectedCall &call : expected) {
            calls.push_back({ { "name", call.tool }, { "arguments", call.arguments } });
            auto &names = used[call.tool];
            for (const auto &argument : call.arguments.items())
                names.insert(argument.key());
        }
        QProcess client;
        client.start("node",
                     { TestRun::sourceFolder() + "/tests/app/mcp-client.cjs", mcpProgram(), mode, jsonBytes(calls) });
        ASSERT_TRUE(eventually([&client] { return client.state() == QProcess::NotRunning; }, 180'000));
        ASSERT_EQ(client.exitCode(), 0) << client.readAllStandardError().data();

        const Json report = parseJson(client.readAllStandardOutput());
        for (const Json &tool : report.at("tools")) {
            auto &names = listed[tool.at("name").get<QString>()];
            for (const auto &argument : tool.at("inputSchema").at("properties").items())
                names.insert(argument.key());
        }
        EXPECT_EQ(listed, used);
        for (qsizetype index = 0; index < expected.size(); ++index) {
            const Json &result = report.at("results").at(index);
            EXPECT_THAT(result.at("content").at(0).at("text").get<std::string>(),
                        testing::HasSubstr(expected[index].partOfAnswer))
                << calls[index];
            EXPECT_EQ(result.at("isError"), expected[index].isError) << calls[index];
        }
    }
};

}

TEST_F(Companions, TheOfficialClientUsesEveryToolOnEveryEngine)
{
    MongoServer mongo;
    mongo.insertOrders("orders", 3);
    TestDatabase documents = mongo.database();
    documents.connection.name = "Documents";
    save(documents);
    const QUuid mongoID = documents.connection.id;
    const Json none = Json::object();
    const Json onDocuments = { { "connection_id", mongoID } };
    const auto onOrders = [mongoID](const char *arguments) {
        Json json = parseJson(arguments);
        json.update({ { "connection_id", mongoID }, { "database", "shop" }, { "collection", "orders" } });
        return json;
    };
    QList<ExpectedCall> calls = {
        { "list_connections", none, R"("type":"mysql")" },
        { "get_active_connection", none, R"("name":"Documents")" },
        { "get_schema", onDocuments, "orders — " },
        { "search_schema", { { "query", "total" } }, "orders.total" },
        { "check_drift", onDocuments, "No ORM detected.", true },
        { "mongo_list_databases", onDocuments, "shop" },
        { "mongo_list_collections", { { "connection_id", mongoID }, { "database", "shop" } }, "orders\tcollection" },
        { "mongo_find",
          onOrders(R"({"filter": {"total": {"$gt": 5}}, "projection": {"customer": 1}, "sort": {"total": -1, "_id": 1},
                       "skip": 2, "limit": 1})"),
          "Town 1" },
        { "mongo_aggregate", onOrders(R"({"pipeline": [{"$match": {"_id": 2}}]})"), "Town 2" },
    };

    for (const DatabaseType type : { DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite }) {
        TestDatabase database
            = SQLTestDatabase(type, "CREATE TABLE fruit (name text); INSERT INTO fruit VALUES ('fig'), ('lime')");
        if (type == DatabaseType::postgresql) {
            database.connection.host = "database.test"; // a name that only the SSH server knows
            database.connection.sshConfig = SSHServer::shared().trusted().keyLogin();
        }
        save(database);
        const auto on = [&database](const char *arguments) {
            Json json = parseJson(arguments);
            json["connection_id"] = database.connection.id;
            return json;
        };
        calls += QList<ExpectedCall> {
            { "connect_connection", on("{}"), R"("sessionOpen":true)" },
            { "execute_query", on(R"({"sql": "SELECT * FROM fruit", "limit": 1})"), "fig\n1 rows" },
            { "execute_query", on(R"({"sql": "DELETE FROM fruit"})"), "Write operations disabled.", true },
            { "explain_query", on(R"({"sql": "SELECT * FROM fruit", "analyze": true})"), "fruit" },
            { "get_schema", on(R"({"table": "fruit"})"), "fruit — 1 columns" },
            { "search_schema", on(R"({"query": "NAME", "type": "column"})"), "fruit.name" },
            { "disconnect_connection", on("{}"), R"("sessionOpen":false)" },
        };
    }

    start();
    connectTo("Documents");
    for (const char *mode : { R"("legacy")", R"({"pin": "2026-07-28"})" }) {
        SCOPED_TRACE(mode);
        runWithOfficialClient(mode, calls);
    }
    EXPECT_EQ(jsonBytes(mongo.commands("find").last().at("sort")), R"({"total":-1,"_id":1})");
}

TEST_F(Companions, AQuickCallPassesASlowOneAndACancelledOneIsNotAnswered)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE t (id int)");
    save(database);
    wait(database.engine->execute("BEGIN; LOCK TABLE t"));
    start();

    MCPProgram mcp;
    const Json blocked = { { "sql", "SELECT * FROM t" }, { "connection_id", database.connection.id } };
    mcp.call(1, "execute_query", blocked);
    mcp.call(2, "execute_query", blocked);
    mcp.send({ { "method", "notifications/cancelled" }, { "params", { { "requestId", 1 } } } });
    mcp.call(3, "list_connections");
    mcp.closeWriteChannel();
    EXPECT_THAT(mcp.nextAnswer(), testing::StartsWith("3: [{"));

    wait(database.engine->execute("ROLLBACK"));
    EXPECT_THAT(mcp.nextAnswer(), testing::StartsWith("2: id\n"));
    EXPECT_TRUE(mcp.endsWell());
    EXPECT_EQ(mcp.readAll(), "");
}

TEST_F(Companions, AStatementEndsWhenTheAgentCancelsItOrIsGone)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    save(database);
    start();
    const auto comesToSleep = [&database](const char *count) {
        return eventually([&] {
            return database.query("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' "
                                  "AND datname = current_database()")
                == count;
        });
    };
    settings().setValue(mcpQueryTimeoutSeconds, MCPServerConfig::longestTimeoutSeconds);
    const Json sleep = { { "sql", "SELECT pg_sleep(600)" }, { "connection_id", database.connection.id } };

    QProcess reader;
    MCPProgram mcp(&reader);
    reader.start("cat", QStringList());
    mcp.call(1, "execute_query", sleep);
    ASSERT_TRUE(comesToSleep("1"));
    mcp.send({ { "method", "notifications/cancelled" }, { "params", { { "requestId", 1 } } } });
    ASSERT_TRUE(comesToSleep("0"));

    mcp.call(2, "execute_query", sleep);
    ASSERT_TRUE(comesToSleep("1"));
    reader.kill();
    EXPECT_TRUE(comesToSleep("0"));
    EXPECT_TRUE(mcp.endsWell());
}

TEST_F(Companions, TheSameServerWorksAfterBrindleWasStartedAgain)
{
    MCPProgram mcp;
    start();
    mcp.call(1, "list_connections");
    EXPECT_EQ(mcp.nextAnswer(), "1: []");
    mcp.call(2, "execute_query", { { "sql", std::string(13 << 20, ' ') } });
    EXPECT_EQ(mcp.nextAnswer(), "2: Failed to read request");

    press("Ctrl+Q");
    waitForEnd();
    EXPECT_FALSE(QFile::exists(socketPath()));
    mcp.call(3, "list_connections");
    EXPECT_EQ(mcp.nextAnswer(),
              "3: Brindle is not running (no answer at " + socketPath().toStdString() + "). Start it and try again.");

    start();
    mcp.call(4, "list_connections");
    mcp.closeWriteChannel();
    EXPECT_EQ(mcp.nextAnswer(), "4: []");
    EXPECT_TRUE(mcp.endsWell());
}

TEST_F(Companions, AConnectRequestAsksBeforeItLeavesATransactionAndBringsTheWindowIntoSight)
{
    SQLTestDatabase ledger(DatabaseType::postgresql);
    ledger.connection.name = "Ledger";
    save(ledger);
    const SQLTestDatabase project(DatabaseType::sqlite, "CREATE TABLE t (id int)");
    const auto request = [&project] {
        SocketCall call = SocketCall::connect().value();
        call.send(
            CLIConnectRequest { .type = "sqlite", .database = "dev.db", .filePath = project.connection.filePath });
        return call;
    };
    const auto succeeds = [](SocketCall &call) {
        return eventually([&call] { return call.receive(); }) && call.reply<CLIConnectResponse>().value().success;
    };
    start();
    connectTo("Ledger");
    run("BEGIN");

    SocketCall call = request();
    EXPECT_TRUE(shows("Roll back the open transaction?"));
    answer("Cancel");
    EXPECT_FALSE(succeeds(call));
    run("COMMIT");

    QWidget terminal;
    terminal.show();
    ASSERT_TRUE(eventually([&terminal] {
        terminal.activateWindow();
        return QApplication::activeWindow() == &terminal;
    }));
    window->close();
    call = request();
    EXPECT_TRUE(succeeds(call));
    EXPECT_TRUE(eventually([this] { return window->isVisible(); }));
    EXPECT_EQ(QApplication::activeWindow(), &terminal) << "who types there goes on";
    waitUntilConnectedTo("dev.db");
}
