#pragma once

#include "model/engine/DatabaseEngine.h"

#include <QCoroTask>

/// What the server itself tells of a session. The address does not: a tunnel, a forwarded port, a socket or another name
/// may lead to the same server.
///
/// By it the session is found again when the line to it is dead. The server may take hours to notice, and until then the
/// session holds its locks.
class SessionMark {
public:
    /// Asks the server, so it belongs between two transactions. Never fails: a server need not tell.
    static QCoro::Task<SessionMark> of(std::shared_ptr<DatabaseEngine> engine, std::stop_token stop = {});

    /// Whether what this session does can meet the locks of the other, which is of the same kind of database. While that
    /// is not known, it may.
    bool mayMeet(const SessionMark &other) const;

    /// Through a later session: ends this one, unless it still works on a statement. True when it surely holds nothing
    /// any more. Throws DatabaseError.
    QCoro::Task<bool> end(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop) const;

private:
    static QCoro::Task<SessionMark> look(std::shared_ptr<SQLDatabaseEngine> engine, QString number,
                                         std::stop_token stop);
    static QCoro::Task<SessionMark> lookAtFile(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop);

    /// Or the file. Empty while it is not known.
    QString m_server;
    /// Beyond which no statement reaches. Empty where one reaches into every database of the server.
    QString m_database;
    /// Zero for one that there is not, or that could be taken for another, as behind a pooler.
    qint64 m_number = 0;
    /// When or from where it came to the server.
    QString m_origin;
    bool m_isIdle = false;
};
