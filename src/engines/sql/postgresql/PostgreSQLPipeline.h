#pragma once

#include "engines/sql/postgresql/PostgreSQLConnection.h"

#include <QElapsedTimer>
#include <deque>

/// Sends statements one behind the other without waiting for an answer, so that a distant server is waited for once. Their
/// answers come in the same order.
///
/// After a failure the server skips what follows, up to the next `sync`. A text holds one statement, and no COPY.
class PostgreSQLPipeline {
public:
    /// Until it is gone, the connection is for nothing else.
    explicit PostgreSQLPipeline(PostgreSQLConnection &connection);
    /// Ends what still runs.
    ~PostgreSQLPipeline();
    PostgreSQLPipeline(const PostgreSQLPipeline &) = delete;
    PostgreSQLPipeline &operator=(const PostgreSQLPipeline &) = delete;

    void send(const QString &sql, const std::stop_token &stop, const QStringList &parameters = {});
    /// The server only says whether it can read it.
    void sendToParse(const QString &sql, const std::stop_token &stop);
    /// For a statement that only has to succeed: `receive` passes over its answer.
    void sendAside(const QString &sql, const std::stop_token &stop);
    /// The server will keep back no answer to what came so far. Goes out with what follows.
    void requestAnswers();
    /// As above, and at once.
    void flush();
    void sync();

    /// The answer to the next statement. After a failure, its own or of one aside, goes on behind the next `sync`.
    PostgreSQLConnection::Reply receive(const std::stop_token &stop, PostgreSQLConnection::Decoding decoding);

private:
    enum class Sent { statement, aside, sync };

    void send(const std::function<void()> &statement, const std::stop_token &stop, Sent kind);
    bool sendSync();
    std::function<void()> ending() const;
    /// Passes over all answers up to the next `sync`. What `mayStillRun` is ended, unless the answer is there.
    void skipToSync(bool mayStillRun);

    PostgreSQLConnection &m_connection;
    /// Of what runs here, also when it is left in the turn of another.
    const RequestOwner m_owner = requestOwner;
    QElapsedTimer m_timer;
    std::deque<Sent> m_unanswered;
    bool m_needsSync = false;
};
