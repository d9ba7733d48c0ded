#include "BridgeTest.h"

#include "platform/files/Files.h"
#include "wire/SocketPath.h"

#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>

using namespace std::chrono_literals;
using testing::HasSubstr;
using Socket = BridgeTest;

static QByteArray envelope(const QByteArray &payload, const QByteArray &kind = "mcp_request")
{
    return R"({"kind":")" + kind + R"(","payload":")" + payload.toBase64() + R"("})";
}

static QString sleeperCount(const SQLTestDatabase &database)
{
    return database.query(
        "SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()");
}

TEST_F(Socket, EveryLineGetsItsStatedReply)
{
    const QByteArray unreadable = R"({"success":false,"error":"Failed to read request"})";
    const QByteArray invalid = R"({"success":false,"error":"Invalid request JSON"})";
    const QByteArray badCall = R"({"success":false,"error":{"code":-32700,"message":"Invalid MCP request JSON"}})";
    const QByteArray served = R"({"success":true,"content":"[]"})";
    const QByteArray list = R"({"tool":"list_connections","arguments":{}})";
    const std::pair<QByteArray, QByteArray> cases[] = {
        { "", unreadable },
        { "\n", unreadable },
        { QByteArray(SocketThread::longestLine + 1, ' ') + envelope(list) + '\n', unreadable },
        { QByteArray("\xff\0GET / HTTP/1.1\r\n", 18), invalid },
        { "{}\n", invalid },
        { "7\n", invalid },
        { QByteArray(100'000, '[') + '\n', invalid },
        { envelope(list, "MCP_REQUEST") + '\n', invalid },
        { envelope(list).insert(40, '*') + '\n', invalid },
        { envelope("no JSON") + '\n', badCall },
        { envelope(R"({"tool":"list_connections"})") + '\n', badCall },
        { envelope(R"({"tool":"list_connections","arguments":[]})") + '\n', badCall },
        { envelope(R"({"tool":"list_connections","arguments":{"a":[1]}})") + '\n', badCall },
        { envelope(list), served },
        { ' ' + envelope(list) + "\r\nand more", served },
    };
    for (const auto &[line, reply] : cases) {
        SocketCall call = SocketCall::connect().value();
        call.sendBytes(line);
        shutdown(call.descriptor(), SHUT_WR);
        EXPECT_EQ(jsonBytes(replyTo<Json>(std::move(call))), reply) << line.left(100).data();
    }
}

TEST_F(Socket, OnlyItsOwnerCanOpenItAndOnlyWhileTheServerRuns)
{
    struct stat file {};
    ASSERT_EQ(stat(qPrintable(socketPath()), &file), 0);
    EXPECT_EQ(file.st_mode, S_IFSOCK | 0600);

    wait(server->stop());
    EXPECT_FALSE(QFile::exists(socketPath()));
    writeFileAtomically(socketPath(), "left by a crash");
    server->start();
    EXPECT_EQ(tool("list_connections"), "[]");
}

TEST_F(Socket, ASilentClientHoldsUpNobodyAndIsSentAway)
{
    SocketCall silent = SocketCall::connect().value();
    silent.sendBytes("{");
    EXPECT_EQ(tool("list_connections"), "[]");
    EXPECT_FALSE(silent.receive());

    restart({ .transfer = 500ms });
    EXPECT_EQ(replyTo<CLIConnectResponse>(SocketCall::connect().value()).error, "Failed to read request");
}

TEST_F(Socket, WhomItHasNoRoomForIsRefused)
{
    const auto isRefused = [] {
        const Json reply = replyTo<Json>(beginTool("list_connections"));
        return reply.value("error", "") == "Brindle is busy with other calls. Try again in a moment.";
    };
    std::vector<SocketCall> idle;
    while (idle.size() < SocketThread::mostClients())
        idle.push_back(SocketCall::connect().value());
    EXPECT_TRUE(isRefused());
    idle.clear();
    EXPECT_TRUE(eventually([&] { return !isRefused(); }));

    rlimit usual {};
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit scarce { 512, usual.rlim_max };
    setrlimit(RLIMIT_NOFILE, &scarce);
    std::vector<FileDescriptor> hoard;
    while (hoard.empty() || hoard.back())
        hoard.emplace_back(dup(STDIN_FILENO));
    hoard.resize(hoard.size() - 2); // one for this end of the call
    EXPECT_TRUE(isRefused());
    hoard.clear();
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(tool("list_connections"), "[]");
}

TEST_F(Socket, FiftyClientsGetTheirOwnAnswersFromOneSession)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    const QUuid id = save(database);
    std::vector<SocketCall> calls;
    for (int number = 0; number < 50; ++number)
        calls.push_back(beginQuery(QString("SELECT %1, pg_backend_pid()").arg(number), id));

    QSet<QString> sessions;
    for (int number = 0; number < 50; ++number) {
        const QString row = firstRow(textOf(std::move(calls[number])));
        EXPECT_EQ(row.section(" | ", 0, 0), QString::number(number));
        sessions << row.section(" | ", 1);
    }
    EXPECT_EQ(sessions.size(), 1);
}

TEST_F(Socket, ClientsThatLeaveOrDoNotReadDisturbNobody)
{
    const SQLTestDatabase database(DatabaseType::sqlite);
    openInWindow(database);
    const QString large = "SELECT hex(zeroblob(1000000))";
    beginQuery(large);
    SocketCall::connect()->sendBytes(R"({"kind":)");
    SocketCall slow = beginQuery(large);

    EXPECT_EQ(firstRow(query("SELECT 1")), "1");
    EXPECT_EQ(firstRow(textOf(std::move(slow))).size(), 2'000'000);
}

TEST_F(Socket, ALateToolIsToldSoAndItsStatementEndsOnTheServer)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    const QUuid id = save(database);
    EXPECT_EQ(firstRow(query("SELECT 1", id)), "1");

    settings().setValue(mcpQueryTimeoutSeconds, 15); // on a busy machine the statement takes a while to begin
    SocketCall late = beginQuery("SELECT pg_sleep(600)", id);
    ASSERT_TRUE(eventually([&] { return sleeperCount(database) == "1"; }));
    settings().remove(mcpQueryTimeoutSeconds);
    EXPECT_EQ(textOf(std::move(late)), "-32005: Timed out");
    EXPECT_TRUE(eventually([&] { return sleeperCount(database) == "0"; }));
    EXPECT_EQ(firstRow(query("SELECT 2", id)), "2");
}

TEST_F(Socket, AStatementEndsWhenItsClientHangsUpButNotWhenThatHasOnlyFinishedSending)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    openInWindow(database);
    settings().setValue(mcpQueryTimeoutSeconds, MCPServerConfig::longestTimeoutSeconds);
    std::optional<SocketCall> leaving = beginQuery("SELECT pg_sleep(600)");
    ASSERT_TRUE(eventually([&] { return sleeperCount(database) == "1"; }));
    SocketCall staying = beginQuery("SELECT 2");
    shutdown(staying.descriptor(), SHUT_WR);

    leaving.reset();
    EXPECT_EQ(firstRow(textOf(std::move(staying))), "2");
    EXPECT_EQ(sleeperCount(database), "0");
}

TEST_F(Socket, OneStopHoldsForAllThatAgentsDoUntilTheSessionIsLeft)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE t (id int)");
    openInWindow(database);
    settings().setValue(mcpAllowWrites, true);
    SocketCall running = beginQuery("INSERT INTO t SELECT 1 FROM pg_sleep(600)");
    ASSERT_TRUE(eventually([&] { return sleeperCount(database) == "1"; }));
    int questions = 0;
    std::shared_ptr<const SessionWork::Piece> later;
    connections.hooks().confirmLeaving = [&](const Asker &, const QString &) -> QCoro::Task<bool> {
        ++questions;
        later = connections.activeEngine()->work().begin({}, {}, RequestOwner::agent);
        co_return true;
    };
    ConnectionManager::Leave leave = wait(connections.confirmLeaving({}));
    EXPECT_TRUE(leave);
    EXPECT_EQ(questions, 1);
    EXPECT_TRUE(later->stop().stop_requested());
    EXPECT_THAT(textOf(std::move(running)).toStdString(), HasSubstr("the user has closed or changed"));
    EXPECT_THAT(query("INSERT INTO t VALUES (2)").toStdString(), HasSubstr("the user is closing this connection"));
    leave.reset(); // as after a connect that has failed
    query("INSERT INTO t VALUES (3)");
    EXPECT_EQ(database.query("SELECT sum(id) FROM t"), "3");
}

TEST_F(Socket, LeavingTheWindowsSessionAsksWhileAnAgentMayBeWritingThere)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE t (id int)");
    openInWindow(database);
    settings().setValue(mcpAllowWrites, true);
    const std::pair<const char *, Json> cases[] { { "execute_query", Json::object() },
                                                  { "explain_query", { { "analyze", true } } } };
    for (auto [name, arguments] : cases) {
        arguments["sql"] = "INSERT INTO t SELECT 1 FROM pg_sleep(600)";
        std::optional<SocketCall> call = beginTool(name, arguments);
        ASSERT_TRUE(eventually([&] { return sleeperCount(database) == "1"; })) << name;
        EXPECT_TRUE(connections.unfinishedWork() && connections.unfinishedWork()->isAgents) << name;
        call.reset();
        ASSERT_TRUE(eventually([&] { return sleeperCount(database) == "0"; })) << name;
        EXPECT_FALSE(connections.unfinishedWork()) << name;
    }
}
