#pragma once

#include <QHash>
#include <QPointer>
#include <QTcpServer>
#include <functional>

/// An HTTP server on 127.0.0.1 that says what the test tells it to. It works while the event loop runs.
class HttpServer {
public:
    struct Request {
        QByteArray method;
        /// With the query.
        QByteArray path;
        /// By lower-case name.
        QHash<QByteArray, QByteArray> headers;
        QByteArray body;
    };

    enum class End {
        complete,
        /// The connection is closed in the middle of the reply.
        brokenOff,
        /// The reply goes on with `continueReply`, or never.
        heldOpen,
        /// Not even the status is sent.
        silent,
    };

    struct Reply {
        QByteArray body;
        int status = 200;
        QHash<QByteArray, QByteArray> headers;
        End end = End::complete;
        /// The body is sent in pieces of so many bytes, a millisecond or more apart.
        qsizetype pieceSize = 1 << 20;
        /// Otherwise only the closing of the connection ends the body.
        bool isChunked = true;
    };

    /// Answers 404 until it is told otherwise.
    HttpServer();

    /// "http://127.0.0.1:PORT" and the path.
    QString url(const QString &path = {}) const;

    void replyWith(Reply reply);
    void replyWith(std::function<Reply(const Request &)> script) { m_script = std::move(script); }
    /// Adds to the last reply, which was held open.
    void continueReply(const QByteArray &more, End end = End::complete);

    const QList<Request> &requests() const { return m_requests; }
    /// A client is still connected.
    bool hasClient() const;

private:
    class Connection;

    QTcpServer m_listener;
    std::function<Reply(const Request &)> m_script;
    QList<Request> m_requests;
    QPointer<QObject> m_lastAnswered;
};
