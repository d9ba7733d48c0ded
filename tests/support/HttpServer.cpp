/*
 * Plays a scripted HTTP server on the event loop of the test. Each accepted socket gets a
 * `Connection`, which gathers bytes until a request is whole, records it in the server, asks the
 * current script for a reply and sends the body in pieces from a timer. What happens after the
 * last piece depends on the reply's `end`. The server remembers the connection that answered last,
 * so that a later call can add to a reply that is held open.
 */
#include "support/HttpServer.h"

#include <QTcpSocket>
#include <QTimer>

class HttpServer::Connection final : public QObject {
public:
    Connection(HttpServer *server, QTcpSocket *socket) : QObject(socket), m_server(server), m_socket(socket)
    {
        connect(socket, &QTcpSocket::readyRead, this, &Connection::read);
        // The connection is a child of the socket and goes with it. That clears the server's
        // `m_lastAnswered`, if it points here, and `continueReply` then throws instead of using a
        // dead object.
        connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
        m_pace.callOnTimeout(this, &Connection::writePiece);
    }

    void write(const QByteArray &more, End end)
    {
        m_reply.body += more;
        m_reply.end = end;
        // `writePiece` stops the timer when the body runs out, so it has to be started again for
        // the new bytes.
        m_pace.start(1);
    }

private:
    void read()
    {
        // A request may arrive in several reads, so everything is kept and parsed afresh until it
        // is whole.
        m_received += m_socket->readAll();
        const qsizetype headEnd = m_received.indexOf("\r\n\r\n");
        if (headEnd < 0)
            return;
        QList<QByteArray> lines = m_received.first(headEnd).split('\n');
        const QList<QByteArray> words = lines.takeFirst().split(' ');
        Request request { words.value(0), words.value(1), {}, m_received.sliced(headEnd + 4) };
        // Splitting at "\n" leaves a "\r" at the ends of lines, which `trimmed` removes:
        // "Content-Length: 5\r" is stored as "content-length" with "5".
        for (const QByteArray &line : lines)
            request.headers[line.left(line.indexOf(':')).toLower()] = line.mid(line.indexOf(':') + 1).trimmed();
        // Without a Content-Length the value is 0, and the request counts as whole once its head
        // is there.
        if (request.body.size() >= request.headers.value("content-length").toLongLong())
            answer(request);
    }

    void answer(const Request &request)
    {
        m_server->m_requests.append(request);
        m_server->m_lastAnswered = this;
        m_reply = m_server->m_script(request);
        if (m_reply.end == End::silent)
            return;
        m_socket->write("HTTP/1.1 " + QByteArray::number(m_reply.status) + " Scripted\r\n");
        for (const auto &[name, value] : m_reply.headers.asKeyValueRange())
            m_socket->write(name + ": " + value + "\r\n");
        if (m_reply.isChunked)
            m_socket->write("Transfer-Encoding: chunked\r\n");
        m_socket->write("Connection: close\r\n\r\n");
        m_pace.start(1);
    }

    void writePiece()
    {
        // Each tick sends one piece: a body of 10 bytes with a `pieceSize` of 4 goes out as 4, 4
        // and 2. The tick after that finds nothing left and ends the reply.
        if (const QByteArray piece = m_reply.body.left(m_reply.pieceSize); !piece.isEmpty()) {
            m_reply.body.remove(0, piece.size());
            // Chunk sizes are hexadecimal: a piece of 16 bytes is announced as "10".
            m_socket->write(m_reply.isChunked ? QByteArray::number(piece.size(), 16) + "\r\n" + piece + "\r\n" : piece);
            m_socket->flush();
            return;
        }
        m_pace.stop();
        // A reply that is broken off gets no final chunk, which is how the client can tell that it
        // is incomplete.
        if (m_reply.end == End::complete && m_reply.isChunked)
            m_socket->write("0\r\n\r\n");
        if (m_reply.end != End::heldOpen)
            m_socket->disconnectFromHost();
    }

    HttpServer *m_server;
    QTcpSocket *m_socket;
    QByteArray m_received;
    /// Its body is what is still to be sent.
    Reply m_reply;
    QTimer m_pace;
};

HttpServer::HttpServer()
{
    replyWith(Reply { .status = 404 });
    if (!m_listener.listen(QHostAddress::LocalHost))
        throw std::runtime_error("The HTTP server could not listen");
    QObject::connect(&m_listener, &QTcpServer::newConnection, [this] {
        while (QTcpSocket *socket = m_listener.nextPendingConnection())
            new Connection(this, socket);
    });
}

QString HttpServer::url(const QString &path) const
{
    return "http://127.0.0.1:" + QString::number(m_listener.serverPort()) + path;
}

void HttpServer::replyWith(Reply reply)
{
    m_script = [reply](const Request &) { return reply; };
}

void HttpServer::continueReply(const QByteArray &more, End end)
{
    if (!m_lastAnswered)
        throw std::runtime_error("No reply is held open");
    static_cast<Connection *>(m_lastAnswered.data())->write(more, end);
}

bool HttpServer::hasClient() const
{
    return std::ranges::any_of(m_listener.findChildren<QTcpSocket *>(),
                               [](const QTcpSocket *socket) { return socket->state() == QTcpSocket::ConnectedState; });
}
