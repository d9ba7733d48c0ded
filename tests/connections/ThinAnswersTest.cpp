// A server that answers with fewer rows or columns than it was asked for, as proxies and look-alikes do.

#include "connections/ConnectionManager.h"
#include "support/Testing.h"

#include <QTcpServer>
#include <QTcpSocket>
#include <QtEndian>

namespace {

/// Speaks PostgreSQL, lets everybody in, and answers each query with one column.
class ThinServer {
public:
    explicit ThinServer(int rows) : m_rows(rows)
    {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, &m_server, [this] {
            QTcpSocket *client = m_server.nextPendingConnection();
            QObject::connect(client, &QTcpSocket::readyRead, client, [=, this, heard = QByteArray()]() mutable {
                heard += client->readAll();
                while (const qsizetype size = firstMessage(heard)) {
                    client->write(answer(heard.front()));
                    heard.remove(0, size);
                }
            });
        });
    }

    Connection connection() const
    {
        return { .host = "127.0.0.1", .port = m_server.serverPort(), .user = "ada", .sslMode = SSLMode::disable };
    }
    int queries() const { return m_queries; }

private:
    static QByteArray number(quint32 value)
    {
        QByteArray bytes(4, 0);
        qToBigEndian(value, bytes.data());
        return bytes;
    }
    static QByteArray message(char type, const QByteArray &body) { return type + number(4 + body.size()) + body; }

    /// Its size, or 0 while a part is missing. Only a login has no letter before its length.
    static qsizetype firstMessage(const QByteArray &heard)
    {
        const qsizetype letter = heard.startsWith('\0') ? 0 : 1;
        if (heard.size() < letter + 4)
            return 0;
        const qsizetype size = letter + qFromBigEndian<quint32>(heard.data() + letter);
        return heard.size() < size ? 0 : size;
    }

    QByteArray answer(char request)
    {
        const QByteArray ready = message('Z', "I");
        const QByteArray column = message('T',
                                          QByteArray("\0\1a\0", 4) + QByteArray(6, 0) + number(25)
                                              + QByteArray("\xff\xff\xff\xff\xff\xff\0\0", 8));
        const QByteArray rows = message('D', QByteArray("\0\1", 2) + number(1) + '1').repeated(m_rows)
            + message('C', QByteArray("SELECT 1\0", 9));
        switch (request) {
        case '\0':
            return message('R', number(0))
                + message('S',
                          QByteArray("server_version\0"
                                     "15.3\0",
                                     20))
                + ready;
        case 'P': return message('1', {});
        case 'B': return message('2', {});
        case 'D': return column;
        case 'E': ++m_queries; return rows;
        case 'Q': ++m_queries; return column + rows + ready;
        case 'S': return ready;
        default: return {};
        }
    }

    QTcpServer m_server;
    const int m_rows;
    int m_queries = 0;
};

TEST(ThinAnswers, EndNothing)
{
    using Cell = ShownCells::Cell;
    for (const int rows : { 0, 1 }) {
        const ThinServer server(rows);
        ConnectionManager manager;
        wait(manager.connect(server.connection(), {}));
        // Behind this one the server has told which session it is.
        wait(manager.activeEngineAs<SQLDatabaseEngine>()->executeOwnQuery("SELECT 1"));
        EXPECT_GT(server.queries(), 1);

        const Cell shown { DatabaseValue::text("1"), DatabaseValue::text("2") };
        const ShownCells cells { .query = "SELECT a, b FROM t", .cells = { shown, shown } };
        EXPECT_TRUE(failureOf([&] {
                        wait(manager.activeEngineAs<SQLDatabaseEngine>()->executeTransaction(
                            { { .sql = "UPDATE t SET a = '2', b = '2'", .shownCells = cells } }));
                    }).contains("Nothing was saved."));
        wait(manager.disconnect());
    }
}

}
