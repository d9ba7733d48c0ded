#pragma once

#include "engines/sql/mysql/MySQLConnection.h"

#include <QScopeGuard>
#include <chrono>

/// What makes a text mean in another session what it would mean in this one.
struct MySQLLikeness {
    /// With the database that is in use now.
    MySQLLogin login;
    /// A statement, if the user has made one.
    QString roleChoice {};
    bool isReadOnly = false;
    bool isInTransaction = false;
};

/// Throws for a text that could change something even in a read-only session.
void requireBoundByReadOnlySession(const QString &sql);

/// The session in which the texts of agents are read. Each finds it like a new one: with the text before, its variables,
/// locks and transaction have gone.
class MySQLReader {
public:
    /// Gives what `run(MySQLConnection &)` gives for `sql`, or throws for a text that could change something.
    template <typename Run>
    auto read(const MySQLLikeness &like, const QString &sql, const std::stop_token &stop, Run run)
    {
        std::unique_ptr<MySQLConnection> session = takeSession(like.login, stop);
        const auto keep = qScopeGuard([&] {
            if (!stop.stop_requested() && like.roleChoice.isEmpty())
                keepSession(std::move(session));
        });
        if (!like.roleChoice.isEmpty())
            session->execute(like.roleChoice);
        requireKnownCommand(*session, sql);
        requireBoundByReadOnlySession(sql);
        return run(*session);
    }

    void close() { m_session.reset(); }

private:
    /// One that we do not know is most likely misspelt, which the server tells.
    static void requireKnownCommand(MySQLConnection &session, const QString &sql);
    std::unique_ptr<MySQLConnection> takeSession(const MySQLLogin &login, const std::stop_token &stop);
    void keepSession(std::unique_ptr<MySQLConnection> session);

    std::unique_ptr<MySQLConnection> m_session;
    std::chrono::system_clock::time_point m_lastUse;
};
