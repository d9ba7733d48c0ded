/*
 * Sends statements over one libpq connection without waiting for each answer, then hands the
 * answers out in the order of sending. Each send adds an entry to `m_unanswered`, and so does each
 * sync; reading takes entries off the front, so the queue must match what libpq still owes. After
 * a failure, everything up to the next sync is skipped. The connection stays in pipeline mode
 * until the destructor has dealt with what is left.
 */
#include "engines/sql/postgresql/PostgreSQLPipeline.h"

#include "model/engine/EngineQueue.h"
#include "platform/Log.h"

// libpq itself reads while it cannot send. So the two never wait for each other, whatever the size of what they say.

PostgreSQLPipeline::PostgreSQLPipeline(PostgreSQLConnection &connection) : m_connection(connection)
{
    connection.returnToUTF8();
    if (!PQenterPipelineMode(connection.m_handle.get()))
        throw connection.failure(nullptr);
    m_timer.start();
}

PostgreSQLPipeline::~PostgreSQLPipeline()
{
    // Only then does the server say whether a transaction is open.
    if (m_needsSync)
        sendSync();
    // With [statement, sync] a query may still be running, and is cancelled if the answer is not
    // there yet; with [sync] alone nothing needs cancelling. libpq refuses to leave pipeline mode
    // while results are pending, so the queue is emptied first.
    while (!m_unanswered.empty())
        skipToSync(std::ranges::find(m_unanswered, Sent::statement) < std::ranges::find(m_unanswered, Sent::sync));
    PGconn *handle = m_connection.m_handle.get();
    if (!PQexitPipelineMode(handle) && PQstatus(handle) == CONNECTION_OK)
        logError("PGEngine", "The answers to a pipeline were not read to their end");
}

void PostgreSQLPipeline::send(const QString &sql, const std::stop_token &stop, const QStringList &parameters)
{
    send([&] { m_connection.sendStatement(sql, parameters); }, stop, Sent::statement);
}

void PostgreSQLPipeline::sendToParse(const QString &sql, const std::stop_token &stop)
{
    send([&] { m_connection.sendToParse(sql); }, stop, Sent::statement);
}

void PostgreSQLPipeline::sendAside(const QString &sql, const std::stop_token &stop)
{
    send([&] { m_connection.sendStatement(sql, {}); }, stop, Sent::aside);
}

void PostgreSQLPipeline::send(const std::function<void()> &statement, const std::stop_token &stop, Sent kind)
{
    const CancelOnStop cancelOnStop(stop, ending());
    statement();
    // Only after libpq has taken it: a send that throws must leave no entry behind.
    m_unanswered.push_back(kind);
    m_needsSync = true;
}

std::function<void()> PostgreSQLPipeline::ending() const
{
    return endingStatement(m_connection.m_canceller, m_connection.leaving, m_owner);
}

void PostgreSQLPipeline::requestAnswers()
{
    if (!PQsendFlushRequest(m_connection.m_handle.get()))
        throw m_connection.failure(nullptr);
}

void PostgreSQLPipeline::flush()
{
    // Without this request the server may hold its answers back until a sync.
    requestAnswers();
    if (PQflush(m_connection.m_handle.get()) < 0)
        throw m_connection.failure(nullptr);
}

void PostgreSQLPipeline::sync()
{
    if (!sendSync())
        throw m_connection.failure(nullptr);
}

bool PostgreSQLPipeline::sendSync()
{
    if (!PQpipelineSync(m_connection.m_handle.get()))
        return false;
    m_unanswered.push_back(Sent::sync);
    m_needsSync = false;
    return true;
}

PostgreSQLConnection::Reply PostgreSQLPipeline::receive(const std::stop_token &stop,
                                                        PostgreSQLConnection::Decoding decoding)
{
    const CancelOnStop cancelOnStop(stop, ending());
    try {
        while (true) {
            // Something must have been sent before, as `front` needs an entry.
            if (m_unanswered.front() == Sent::sync) {
                skipToSync(false);
                continue;
            }
            PQsetSingleRowMode(m_connection.m_handle.get());
            PostgreSQLConnection::Reply reply = m_connection.receive({}, decoding);
            // Counted from the start of the pipeline, not of this statement.
            reply.result.executionTime = double(m_timer.nsecsElapsed()) / 1e9;
            const Sent answered = m_unanswered.front();
            m_unanswered.pop_front();
            // The reply to an aside is dropped, but its failure is thrown like any other.
            if (answered == Sent::statement)
                return reply;
        }
    } catch (...) {
        // The server ignores what follows a failed statement until the next sync, so those entries
        // go too, with the failed one still at the front.
        skipToSync(false);
        throw;
    }
}

void PostgreSQLPipeline::skipToSync(bool mayStillRun)
{
    PGconn *handle = m_connection.m_handle.get();
    const auto nextSync = [this] { return std::ranges::find(m_unanswered, Sent::sync); };
    // The loop below ends at a sync, so one has to be on its way.
    if (nextSync() == m_unanswered.end())
        sendSync();
    std::stop_source isLeft;
    const CancelOnStop cancelOnceLeft(isLeft.get_token(), ending());
    bool isCancelled = false;
    while (PQstatus(handle) == CONNECTION_OK && nextSync() != m_unanswered.end()) {
        // A stop source fires once, so further passes request no second cancel.
        if (mayStillRun && PQconsumeInput(handle) && PQisBusy(handle))
            isLeft.request_stop();
        PQsetSingleRowMode(handle); // else it would gather all rows
        const auto result = m_connection.nextResult();
        const ExecStatusType status = PQresultStatus(result.get());
        if (status == PGRES_SINGLE_TUPLE && !mayStillRun && !std::exchange(isCancelled, true))
            endAtAnyCost(m_connection.m_canceller);
        if (status == PGRES_PIPELINE_SYNC) {
            // [statement, aside, sync, statement] becomes [statement].
            m_unanswered.erase(m_unanswered.begin(), nextSync() + 1);
            return;
        }
    }
    // No more answers will come, and the emptied queue lets the destructor's loop end.
    m_unanswered.clear();
}
