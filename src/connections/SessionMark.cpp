#include "connections/SessionMark.h"

#include "platform/waiting/Await.h"

static constexpr auto inPostgreSQL
    = "SELECT pg_catalog.pg_postmaster_start_time()::text, 0, coalesce(pid, 0), backend_start::text, state "
      "FROM (SELECT 1) AS one LEFT JOIN pg_catalog.pg_stat_activity ON pid = %1";
static constexpr auto inMySQL
    = "SELECT concat_ws(':', @@hostname, @@port), unix_timestamp(), coalesce(id, 0), host, command "
      "FROM (SELECT 1) AS one LEFT JOIN information_schema.processlist ON id = %1";

QCoro::Task<SessionMark> SessionMark::look(std::shared_ptr<SQLDatabaseEngine> engine, QString number,
                                           std::stop_token stop)
{
    const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
    // Both at once, so that no transaction of the user begins in between.
    QList<QFuture<QueryResult>> answers { engine->executeOwnQuery(QString(isMySQL ? inMySQL : inPostgreSQL).arg(number),
                                                                  stop) };
    if (isMySQL)
        answers << engine->executeOwnQuery("SHOW GLOBAL STATUS LIKE 'Uptime'", stop);
    const QueryResult found = co_await asTask(answers.first());
    const auto text = [&found](int column) { return found.value(0, column).description(); };
    SessionMark mark;
    mark.m_server = text(0);
    mark.m_serverStart = text(1).toLongLong();
    mark.m_number = text(2).toLongLong();
    mark.m_origin = text(3);
    mark.m_isIdle = text(4) == "Sleep" || text(4).startsWith("idle");
    if (isMySQL)
        mark.m_serverStart -= (co_await asTask(answers.last())).value(0, 1).description().toLongLong();
    co_return mark;
}

QCoro::Task<std::optional<SessionMark>> SessionMark::of(std::shared_ptr<SQLDatabaseEngine> engine)
{
    const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
    const SessionMark own = co_await look(engine, isMySQL ? "connection_id()" : "pg_catalog.pg_backend_pid()");
    co_return own.m_number == engine->sessionNumber() ? std::optional(own) : std::nullopt;
}

QCoro::Task<bool> SessionMark::end(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop) const
{
    constexpr qint64 secondsOfDelay = 5; // on a slow line, between the two answers
    const SessionMark now = co_await look(engine, QString::number(m_number), stop);
    if (now.m_server != m_server || std::abs(now.m_serverStart - m_serverStart) > secondsOfDelay)
        co_return false;
    if (now.m_number != m_number || now.m_origin != m_origin)
        co_return true;
    if (!now.m_isIdle)
        co_return false;
    const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
    co_await asTask(engine->executeOwnQuery(
        QString(isMySQL ? "KILL %1" : "SELECT pg_catalog.pg_terminate_backend(%1)").arg(m_number)));
    co_return true;
}
