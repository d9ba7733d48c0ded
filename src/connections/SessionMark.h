#pragma once

#include "model/engine/DatabaseEngine.h"

#include <QCoroTask>

/// By which a session is found again on its server when the line to it is dead. The server may take hours to notice, and
/// until then the session holds its locks.
class SessionMark {
public:
    /// Asks the server, so it belongs between two transactions. Nothing where the session could be taken for another, as
    /// behind a pooler. Throws DatabaseError.
    static QCoro::Task<std::optional<SessionMark>> of(std::shared_ptr<SQLDatabaseEngine> engine);

    /// Through a later session: ends this one, unless it still works on a statement. True when it surely holds nothing
    /// any more. Throws DatabaseError.
    QCoro::Task<bool> end(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop) const;

private:
    static QCoro::Task<SessionMark> look(std::shared_ptr<SQLDatabaseEngine> engine, QString number,
                                         std::stop_token stop = {});

    QString m_server;
    /// In seconds. Zero where `m_server` tells it.
    qint64 m_serverStart = 0;
    /// Zero for one that there is not.
    qint64 m_number = 0;
    /// When or from where it came to the server.
    QString m_origin;
    bool m_isIdle = false;
};
