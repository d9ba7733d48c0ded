// What the user has open in their session is lost with the line to it.

#include "model/engine/RequestOwner.h"
#include "support/CuttingRelay.h"
#include "support/SQLTestDatabase.h"

#include <QtEndian>

namespace {

/// Gives each MySQL session another number, as proxies do. It need not know what `KILL` means. As servers that only speak
/// like MySQL, it knows nothing of InnoDB's locks.
class NumberingProxy {
public:
    NumberingProxy(qint64 port, bool isTranslating)
    {
        m_listener.listen(QHostAddress::LocalHost);
        QObject::connect(&m_listener, &QTcpServer::newConnection, &m_listener, [=, this] {
            QTcpSocket *client = m_listener.nextPendingConnection();
            auto *server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, quint16(port));
            QObject::connect(client, &QTcpSocket::readyRead, server, [=] {
                QByteArray request = client->readAll().replace("Innodb_row_lock", "unknown_row_loc");
                if (isTranslating && request.contains("KILL")) {
                    const QByteArray given = request.sliced(request.lastIndexOf(' ') + 1);
                    request.replace(given, QByteArray::number(given.toInt() - distance));
                    request[0] = char(request.size() - 4);
                }
                server->write(request);
            });
            QObject::connect(server, &QTcpSocket::readyRead, client, [=, isGreeting = true]() mutable {
                QByteArray answer = server->readAll();
                if (std::exchange(isGreeting, false)) {
                    char *number = answer.data() + answer.indexOf('\0', 5) + 1;
                    qToLittleEndian(qFromLittleEndian<quint32>(number) + distance, number);
                }
                client->write(answer);
            });
            QObject::connect(client, &QTcpSocket::disconnected, server, &QTcpSocket::disconnectFromHost);
            QObject::connect(server, &QTcpSocket::disconnected, client, &QTcpSocket::disconnectFromHost);
        });
    }

    quint16 port() const { return m_listener.serverPort(); }

private:
    static constexpr int distance = 500'000;

    QTcpServer m_listener;
};

/// A line on which a statement is not ended in the usual way, or not at all.
struct Detour {
    const char *name;
    DatabaseType type;
    std::function<std::shared_ptr<void>(SQLTestDatabase &)> take;
    bool endsStatements = false;
};

std::function<std::shared_ptr<void>(SQLTestDatabase &)> throughProxy(bool isTranslating)
{
    return [isTranslating](SQLTestDatabase &database) {
        const auto proxy = std::make_shared<NumberingProxy>(database.connection.port, isTranslating);
        database.reconnectThrough(proxy->port());
        return proxy;
    };
}

std::shared_ptr<void> throughNarrowRelay(SQLTestDatabase &database)
{
    const auto relay = std::make_shared<CuttingRelay>(database.connection.port);
    database.reconnectThrough(relay->port());
    relay->refuseOthers();
    return relay;
}

const Detour detours[] {
    { "a proxy that numbers sessions by itself", DatabaseType::mysql, throughProxy(false) },
    { "one that also translates the numbers", DatabaseType::mysql, throughProxy(true), true },
    { "a relay that lets nobody else in", DatabaseType::postgresql, throughNarrowRelay },
};

TEST(UsersLine, IsCutByNothingButTheStopOfTheirOwnStatement)
{
    for (const Detour &detour : detours) {
        SCOPED_TRACE(detour.name);
        SQLTestDatabase database(detour.type, "CREATE TABLE t (id int)");
        const std::shared_ptr<void> way = detour.take(database);
        SQLDatabaseEngine &engine = *database.engine;
        const bool isMySQL = detour.type == DatabaseType::mysql;
        const QString sleep = isMySQL ? "sleep(%1)" : "pg_sleep(%1)";
        const QString sleepers = "SELECT count(*) FROM "
            + QString(isMySQL ? "information_schema.processlist WHERE state = 'User sleep' AND db = database()"
                              : "pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()");
        const auto awaitSleep = [&] { ASSERT_TRUE(eventually([&] { return database.query(sleepers) == "1"; })); };
        const auto run = [&](const QString &sql, const std::stop_token &stop = {}) {
            return requestFor(RequestOwner::user, [&] { return engine.execute(sql, stop); });
        };

        wait(run("BEGIN"));
        wait(run("INSERT INTO t VALUES (1)"));
        std::stop_source pageStop, stop;
        const PageQuery table { "SELECT * FROM t", "SELECT count(*), " + sleep.arg(3) + " FROM t" };
        PageAnswers answers;
        requestFor(RequestOwner::view, [&] {
            answers = engine.executePage(table, pageStop.get_token());
            return answers.page;
        });
        EXPECT_EQ(wait(answers.page).rowCount, 1);
        awaitSleep();
        pageStop.request_stop();
        wait(run("COMMIT"));
        EXPECT_EQ(database.query("SELECT count(*) FROM t"), "1");

        const auto endless = run("SELECT " + sleep.arg(600), stop.get_token());
        awaitSleep();
        stop.request_stop();
        EXPECT_EQ(failureOf([&] { wait(endless); }),
                  (detour.endsStatements ? DatabaseError::queryCancelled() : DatabaseError::cancelUnconfirmed(true))
                      .message());
    }
}

TEST(UsersLine, WaitsForAnAgentOnlyWhileTheServerSaysSo)
{
    for (const DatabaseType type : { DatabaseType::postgresql, DatabaseType::mysql }) {
        const bool isMySQL = type == DatabaseType::mysql;
        SQLTestDatabase agents(type, "CREATE TABLE t (id int); INSERT INTO t VALUES (1)");
        SQLTestDatabase database = agents;
        const NumberingProxy proxy(agents.connection.port, false);
        database.reconnectThrough(isMySQL ? proxy.port() : quint16(agents.connection.port));
        std::stop_source stop;
        const auto reading = agents.engine->execute(
            isMySQL ? "SELECT sleep(600) FROM t" : "SELECT pg_sleep(600) FROM t", stop.get_token());
        const auto isWaiting = [&] { return wait(database.engine->waitsForAgent(*agents.engine, true)); };
        EXPECT_FALSE(isWaiting());
        const auto changing = database.engine->execute("ALTER TABLE t ADD a int");
        EXPECT_TRUE(eventually(isWaiting));
        stop.request_stop();
        wait(changing);
        EXPECT_FALSE(isWaiting());
        EXPECT_NE(failureOf([&] { wait(reading); }), "");
    }
}

}
