#pragma once

#include "engines/sql/mysql/MySQLConnection.h"

#include <QScopeGuard>
#include <chrono>

/// Throws for a text that could change something even in a read-only session.
void requireBoundByReadOnlySession(const QString &sql);

/// The session in which the texts of agents are read. Each finds it like a new one: with the text before, its variables,
/// locks and transaction have gone.
class MySQLReader {
public:
    /// Gives what `run(MySQLConnection &)` gives for `sql`, or throws for a text that could change something.
    template <typename Run> auto read(const MySQLLogin &login, const QString &sql, const std::stop_token &stop, Run run)
    {
        std::unique_ptr<MySQLConnection> session = takeSession(login, stop);
        const auto keep = qScopeGuard([&] {
            if (!stop.stop_requested())
                keepSession(std::move(session));
        });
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
