#pragma once

#include "bridge/CLISocketServer.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "wire/MCPServerConfig.h"
#include "wire/SocketCall.h"

inline void PrintTo(const MCPToolResponse &response, std::ostream *stream) { *stream << Json(response); }
inline void PrintTo(const CLIConnectResponse &response, std::ostream *stream) { *stream << Json(response); }

/// The running server, spoken to through its socket.
class BridgeTest : public testing::Test {
protected:
    BridgeTest() { restart({}); }
    ~BridgeTest() override { wait(server->stop()); }

    void restart(SocketServerLimits limits)
    {
        server.emplace(connections, handler, drift, limits);
        server->start();
    }

    QUuid save(const TestDatabase &database)
    {
        KeyRing::use();
        wait(ConnectionSecrets::store(database.connection, { database.password }));
        connections.saveConnection(database.connection);
        return database.connection.id;
    }

    void openInWindow(const TestDatabase &database)
    {
        save(database);
        wait(connections.connect(database.connection));
    }

    static SocketCall begin(const Json &request)
    {
        SocketCall call = SocketCall::connect().value();
        call.send(request);
        return call;
    }

    static SocketCall beginTool(const QString &tool, const Json &arguments = Json::object())
    {
        return begin(IPCMessage::carrying(Json { { "tool", tool }, { "arguments", arguments } }));
    }

    template <typename Record = MCPToolResponse> static Record replyTo(SocketCall call)
    {
        EXPECT_TRUE(eventually([&call] { return call.receive(); }));
        return call.reply<Record>().value();
    }

    /// The tool's text, with "Nms" for its time; of a failure "CODE: MESSAGE".
    static QString textOf(SocketCall call)
    {
        const MCPToolResponse response = replyTo(std::move(call));
        if (!response.success)
            return QString::number(response.error.value().code) + ": " + response.error->message;
        return QString(response.content.value()).replace(QRegularExpression(R"(— \d+ms)"), "— Nms");
    }

    static QString tool(const QString &name, const Json &arguments = Json::object())
    {
        return textOf(beginTool(name, arguments));
    }

    /// In the agents' session on that connection, else in the window's.
    static SocketCall beginQuery(const QString &sql, std::optional<QUuid> connection = {})
    {
        Json arguments = { { "sql", sql } };
        setOptionalField(arguments, "connection_id", connection);
        return beginTool("execute_query", arguments);
    }

    static QString query(const QString &sql, std::optional<QUuid> connection = {})
    {
        return textOf(beginQuery(sql, connection));
    }

    /// The first row of a result's text.
    static QString firstRow(const QString &text) { return text.section('\n', 2, 2); }

    ConnectionManager connections;
    DriftChecker drift { [this](const QUuid &id) { return connections.engineOf<DatabaseEngine>(id); } };
    CLIConnectionHandler handler { connections, drift };
    std::optional<CLISocketServer> server;
};

inline const QString writesDisabled = "-32004: Write operations disabled. Enable in Brindle > Settings > Integrations.";
inline const QString noConnection = "-32001: No active database connection. Open Brindle and connect first.";
