#include "connections/SessionMark.h"

#include "platform/Log.h"
#include "platform/files/FileIdentity.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

#include <QFile>

/// PostgreSQL calls a session "active" also while it waits for the rest of a pipeline, such as the COMMIT of a change. A role
/// that the user has chosen may be told no more than its number.
static constexpr auto inPostgreSQL
    = "SELECT coalesce(pid, 0), coalesce(extract(epoch FROM backend_start)::text, ''), "
      "CASE to_jsonb(session) ->> 'wait_event' WHEN 'ClientRead' THEN 'idle' ELSE state END, "
      "pg_catalog.current_database(), extract(epoch FROM pg_catalog.pg_postmaster_start_time())::text "
      "FROM (SELECT 1) AS one LEFT JOIN pg_catalog.pg_stat_activity AS session ON pid = %1";
/// MariaDB calls a session "Killed" after a stop, until its next statement.
static constexpr auto inMySQL = "SELECT coalesce(id, 0), host, if(info IS NULL, 'Sleep', command), '' "
                                "FROM (SELECT 1) AS one LEFT JOIN information_schema.processlist ON id = %1";
/// The last is MySQL's, or MariaDB's.
static constexpr auto mySQLServer
    = "SHOW GLOBAL VARIABLES WHERE Variable_name IN ('hostname', 'port', 'server_uuid', 'server_uid')";

static QString textOf(const QueryResult &result, qsizetype row, int column)
{
    return result.value(row, column).description();
}

QCoro::Task<SessionMark> SessionMark::look(std::shared_ptr<SQLDatabaseEngine> engine, QString number,
                                           std::stop_token stop)
{
    const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
    // Both at once, so that no transaction of the user begins in between.
    const auto session = engine->executeOwnQuery(QString(isMySQL ? inMySQL : inPostgreSQL).arg(number), stop);
    const auto server = isMySQL ? engine->executeOwnQuery(mySQLServer, stop) : QFuture<QueryResult>();
    const QueryResult found = co_await asTask(session);
    SessionMark mark;
    mark.m_number = textOf(found, 0, 0).toLongLong();
    mark.m_origin = textOf(found, 0, 1);
    mark.m_isIdle = textOf(found, 0, 2) == "Sleep" || textOf(found, 0, 2).startsWith("idle");
    mark.m_database = textOf(found, 0, 3);
    if (!isMySQL) {
        mark.m_server = textOf(found, 0, 4);
        co_return mark;
    }
    const QueryResult variables = co_await asTask(server);
    for (qsizetype row = 0; row < variables.rows->count(); ++row)
        mark.m_server += textOf(variables, row, 1) + '\n';
    co_return mark;
}

QCoro::Task<SessionMark> SessionMark::lookAtFile(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop)
{
    const QueryResult files = co_await asTask(engine->executeOwnQuery("PRAGMA database_list", stop));
    SessionMark mark;
    mark.m_server = co_await asTask(runInBackground([path = QFile::encodeName(files.value(0, 2).description())] {
        return QString::fromLatin1(fileIdentity(path));
    }));
    co_return mark;
}

QCoro::Task<SessionMark> SessionMark::of(std::shared_ptr<DatabaseEngine> engine, std::stop_token stop)
{
    const auto sqlEngine = std::dynamic_pointer_cast<SQLDatabaseEngine>(engine);
    if (!sqlEngine)
        co_return SessionMark();
    try {
        if (engine->databaseType() == DatabaseType::sqlite)
            co_return co_await lookAtFile(sqlEngine, stop);
        const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
        SessionMark own = co_await look(sqlEngine, isMySQL ? "connection_id()" : "pg_catalog.pg_backend_pid()", stop);
        if (own.m_number != engine->sessionNumber())
            own.m_number = 0;
        co_return own;
    } catch (const DatabaseError &error) {
        if (!error.isCancellation())
            logError("SessionMark", "The server does not tell which one it is: " + error.message());
    }
    co_return SessionMark();
}

bool SessionMark::mayMeet(const SessionMark &other) const
{
    const bool areKnown = !m_server.isEmpty() && !other.m_server.isEmpty();
    return !areKnown || (m_server == other.m_server && m_database == other.m_database);
}

QCoro::Task<bool> SessionMark::end(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop) const
{
    if (m_number == 0)
        co_return false;
    const SessionMark now = co_await look(engine, QString::number(m_number), stop);
    if (now.m_server != m_server)
        co_return false;
    if (now.m_number != m_number || (!now.m_origin.isEmpty() && now.m_origin != m_origin))
        co_return true;
    if (!now.m_isIdle)
        co_return false;
    const bool isMySQL = engine->databaseType() == DatabaseType::mysql;
    co_await asTask(engine->executeOwnQuery(
        QString(isMySQL ? "KILL %1" : "SELECT pg_catalog.pg_terminate_backend(%1)").arg(m_number)));
    co_return true;
}
