/*
 * Runs SQL over a libpq connection and turns the answers into replies. Scripts and single
 * statements take the same path: an exchange arms cancellation, sets the encoding back to UTF-8,
 * sends, and then reads results until libpq has no more. Rows are copied as they arrive, while
 * command tags feed the progress of the script, and the reply describes its last statement. When
 * reading fails, what is left is drained first, because libpq takes no new command while results
 * are pending. Geometry types and foreign encodings are dealt with after the last result, when the
 * connection is free again.
 */
#include "engines/sql/postgresql/PostgreSQLConnection.h"

#include "model/engine/EngineQueue.h"
#include "model/engine/ScriptProgress.h"
#include "model/result/LastResult.h"
#include "model/sql/SQLEffects.h"
#include "platform/Log.h"
#include "platform/text/NumberText.h"

#include <QElapsedTimer>
#include <QStringDecoder>

namespace {

/// libpq would send only what stands before a NUL: a DELETE without its WHERE, say.
QByteArray encoded(const QString &text)
{
    if (text.contains(QChar::Null))
        throw DatabaseError::queryFailed("PostgreSQL does not accept the character NUL.");
    return text.toUtf8();
}

/// Copies the rows of one statement out of libpq as they arrive, so that they are never held twice.
class RowCollector {
public:
    // The first result describes the columns even if it has no rows, so an empty SELECT still
    // shows its headings.
    RowCollector(const PGresult *first, PostgreSQLTypes::Decoding decoding) : m_cells(PQnfields(first))
    {
        std::vector<ColumnFormat> formats;
        for (int column = 0; column < PQnfields(first); ++column) {
            const Oid type = PQftype(first, column);
            m_columns.append({ fromUtf8(PQfname(first, column)), PostgreSQLTypes::typeName(type), column });
            m_types.push_back(type);
            formats.push_back(PostgreSQLTypes::columnFormat(type, decoding));
        }
        m_rows = ResultRows::create(std::move(formats));
    }

    // The views point into the libpq result, which is freed once the caller moves on, so the rows
    // must be appended before that. One vector of cells is reused for all rows.
    void add(const PGresult *result)
    {
        for (int row = 0; row < PQntuples(result); ++row) {
            for (int column = 0; std::string_view & cell : m_cells) {
                const int length = PQgetlength(result, row, column);
                // NULL and an empty text both have length 0, so libpq is asked about NULL in that
                // case alone. NULL becomes a view without data, an empty text a view of length 0
                // that does point somewhere.
                const bool isNull = length == 0 && PQgetisnull(result, row, column);
                cell = isNull ? std::string_view() : std::string_view(PQgetvalue(result, row, column), length);
                ++column;
            }
            m_rows->append(m_cells);
        }
    }

    /// `formatOf` is asked only about the types of columns that look like a geometry's, and gives null for others.
    void findGeometries(const std::function<const ColumnFormat *(Oid)> &formatOf)
    {
        // Asking for a format may run a statement on the same connection, so this has to wait
        // until all results have been read. Testing the first value beforehand spares that query
        // for most added types that are no geometries.
        for (int column = 0; column < m_rows->columnCount(); ++column) {
            if (!PostgreSQLTypes::isAdded(m_types[column]) || !PostgreSQLTypes::startsLikeGeometry(firstCell(column)))
                continue;
            if (const ColumnFormat *format = formatOf(m_types[column]))
                m_rows->setFormat(column, *format);
        }
    }

    QueryResult result() const { return { .columns = m_columns, .rows = m_rows, .rowCount = m_rows->count() }; }

private:
    /// That is not NULL.
    std::string_view firstCell(int column) const
    {
        for (qsizetype row = 0; row < m_rows->count(); ++row) {
            if (!m_rows->isNull(row, column))
                return m_rows->bytes(row, column);
        }
        return {};
    }

    QList<ColumnInfo> m_columns;
    std::vector<Oid> m_types;
    std::shared_ptr<ResultRows> m_rows;
    std::vector<std::string_view> m_cells;
};

/// Turns the server's answers back into the statements that they are to, as far as the progress of a script needs them:
/// "ROLLBACK" is all that it says to ROLLBACK TO.
class TransactionCommands {
public:
    // Keeps a reference, so the script must outlive this object.
    explicit TransactionCommands(const QString &script) : m_script(script) { }

    // For ROLLBACK TO a, the server answers ROLLBACK, and this gives back the text ROLLBACK TO a.
    // With SAVEPOINT it is the name that the tag lacks. Other tags are returned as they are, and
    // so is the tag itself when the script has no such statement left.
    QString behind(const QString &commandTag)
    {
        return commandTag == "ROLLBACK" || commandTag == "SAVEPOINT" ? next().value_or(commandTag) : commandTag;
    }

private:
    std::optional<QString> next()
    {
        if (!m_commands) {
            m_commands = SQLLexer::statements(m_script, DatabaseType::postgresql);
            // ABORT belongs here because the server answers it with ROLLBACK as well. Without it,
            // that answer would be paired with the next statement in the list.
            m_commands->removeIf([](const QList<SQLToken> &statement) {
                return !statement.first().isAnyWord({ u"ROLLBACK", u"ABORT", u"SAVEPOINT" });
            });
        }
        if (m_commands->isEmpty())
            return std::nullopt;
        const QList<SQLToken> statement = m_commands->takeFirst();
        const qsizetype start = statement.first().position;
        return m_script.sliced(start, statement.last().end() - start);
    }

    const QString &m_script;
    /// Found when first asked for.
    std::optional<QList<QList<SQLToken>>> m_commands;
};

// Gives nothing for a command that changes no rows, and unknownRowCount for CALL and DO, whose
// tags carry no number. A tag such as SELECT 3 without any rows comes from a table being filled,
// and counts as 3.
std::optional<qint64> changedRowCount(const PostgreSQLConnection::Reply &reply)
{
    const SQLToken command = SQLLexer::firstWord(reply.commandTag, DatabaseType::postgresql);
    if (command.isAnyWord({ u"CALL", u"DO" }))
        return unknownRowCount;
    const bool fillsTable = command.isWord(u"SELECT") && !reply.isQuery; // CREATE TABLE … AS
    return effectsOf(command).changesRows || fillsTable ? std::optional(reply.affectedRowCount) : std::nullopt;
}

/// For rows that came in the encoding which an earlier statement of their own script had chosen.
QueryResult recodedFrom(QByteArray encoding, QueryResult result)
{
    // PostgreSQL says WIN1251 where Qt expects windows-1251. If Qt does not know the encoding, the
    // rows stay as they came.
    QStringDecoder decode(encoding.replace("WIN", "windows-").constData());
    if (!decode.isValid())
        return result;
    const ResultRows &source = *result.rows;
    std::vector<ColumnFormat> formats;
    for (int column = 0; column < source.columnCount(); ++column)
        formats.push_back(source.format(column));
    const auto rows = ResultRows::create(formats);
    // The cells are views into these strings, so a row has to be appended before the next one
    // overwrites them. NULL is passed on as a view without data, as when the rows were first
    // collected.
    std::vector<std::string> texts(formats.size());
    std::vector<std::string_view> cells(formats.size());
    for (qsizetype row = 0; row < source.count(); ++row) {
        for (int column = 0; column < source.columnCount(); ++column) {
            texts[column] = QString(decode(QByteArrayView(source.bytes(row, column)))).toStdString();
            cells[column] = source.isNull(row, column) ? std::string_view() : texts[column];
        }
        rows->append(cells);
    }
    result.rows = rows;
    return result;
}

/// For PQsetNoticeReceiver. Notices of a lower level are no warnings.
void noteWarning(void *warnings, const PGresult *notice)
{
    // The field that is not localized is compared, since the usual severity comes in the language
    // of the server.
    if (qstrcmp(PQresultErrorField(notice, PG_DIAG_SEVERITY_NONLOCALIZED), "WARNING") != 0)
        return;
    auto &noted = *static_cast<ServerWarnings *>(warnings);
    // Later warnings are counted, but their text is not kept.
    if (++noted.count == 1)
        noted.first = fromUtf8(PQresultErrorField(notice, PG_DIAG_MESSAGE_PRIMARY));
}

// Ending the input with a message makes the server fail the COPY, so the refusal comes back as an
// ordinary error result.
void refuseCopyInput(PGconn *handle) { PQputCopyEnd(handle, "Brindle has no data to send. Use INSERT instead."); }

DatabaseError copyCannotBeShown()
{
    return DatabaseError::queryFailed("The output of COPY … TO STDOUT cannot be shown. Use SELECT instead.");
}

/// Before anything runs: the server does not know that a COPY has failed for us, and would carry out the whole script.
void requireNoCopyOutput(const QString &script)
{
    // A quick test that spares most scripts the lexer. It may let through a script that merely has
    // the word in a string, which the tokens below then tell apart.
    if (!script.contains("STDOUT", Qt::CaseInsensitive))
        return;
    const auto leadsToUs
        = [](const SQLToken &to, const SQLToken &target) { return to.isWord(u"TO") && target.isWord(u"STDOUT"); };
    for (const QList<SQLToken> &statement : SQLLexer::statements(script, DatabaseType::postgresql)) {
        if (statement.first().isWord(u"COPY") && std::ranges::adjacent_find(statement, leadsToUs) != statement.end())
            throw copyCannotBeShown();
    }
}

// Waits for each line and frees it, until libpq reports the end or an error with a value below 0.
void discardCopyOutput(PGconn *handle)
{
    for (char *line = nullptr; PQgetCopyData(handle, &line, /* async */ 0) > 0;)
        PQfreemem(line);
}

}

// Uses the simple protocol because it takes several statements in one string, which
// PQsendQueryParams refuses.
PostgreSQLConnection::Reply PostgreSQLConnection::runScript(const QString &sql, const std::stop_token &stop)
{
    requireNoCopyOutput(sql);
    const auto send = [&] {
        if (!PQsendQuery(m_handle.get(), encoded(sql)))
            throw failure(nullptr);
    };
    return exchange(send, sql, stop, Decoding::forDisplay);
}

PostgreSQLConnection::Reply PostgreSQLConnection::runStatement(const QString &sql, const std::stop_token &stop,
                                                               const QStringList &parameters, Decoding decoding)
{
    return exchange([&] { sendStatement(sql, parameters); }, sql, stop, decoding);
}

// Sends without reading anything; the results are left to the caller.
void PostgreSQLConnection::sendStatement(const QString &sql, const QStringList &parameters)
{
    // Owns the bytes that the pointers in values lead to, and so must live until they have been
    // sent. An empty parameter goes out as an empty text and not as NULL.
    QByteArrayList texts;
    std::vector<const char *> values;
    for (const QString &parameter : parameters)
        values.push_back(texts.emplaceBack(encoded(parameter)).constData());
    // Without given types the server infers them from the statement. The last 0 asks for results
    // in text format.
    if (!PQsendQueryParams(m_handle.get(), encoded(sql), int(values.size()), nullptr, values.data(), nullptr, nullptr,
                           0))
        throw failure(nullptr);
}

// Has the server parse the statement under the empty name, without running it. The next statement
// that is parsed without a name replaces it.
void PostgreSQLConnection::sendToParse(const QString &sql)
{
    if (!PQsendPrepare(m_handle.get(), "", encoded(sql), 0, nullptr))
        throw failure(nullptr);
}

// For clean-up, where an error must not replace the one that led to it. The empty stop token
// cannot be stopped, so the clean-up runs even after the user has cancelled.
void PostgreSQLConnection::runQuietly(const QString &sql) noexcept
{
    try {
        runScript(sql, {});
    } catch (const std::exception &error) {
        logError("PGEngine", "Clean-up failed: " + errorMessage(error));
    }
}

// A failed transaction counts too, since it stays open until it is rolled back. While a command is
// running the status is a different one, so this is to be asked between commands.
bool PostgreSQLConnection::isInTransaction() const
{
    const PGTransactionStatusType status = PQtransactionStatus(m_handle.get());
    return status == PQTRANS_INTRANS || status == PQTRANS_INERROR;
}

bool PostgreSQLConnection::isInFailedTransaction() const
{
    return PQtransactionStatus(m_handle.get()) == PQTRANS_INERROR;
}

PostgreSQLConnection::Reply PostgreSQLConnection::exchange(const std::function<void()> &send, const QString &sql,
                                                           const std::stop_token &stop, Decoding decoding)
{
    EngineQueue::throwIfCancelled(stop);
    QElapsedTimer timer;
    timer.start();
    // Stays armed until this function is left, so that a stop also reaches the statement while its
    // results are being read.
    const CancelOnStop cancelOnStop(stop, endingStatement(m_canceller, leaving));
    // Has to come before sending, since it may run a command of its own.
    returnToUTF8();
    send();
    // libpq accepts this only between sending and the first result. Without it, the whole result
    // would be gathered in memory before the first row could be read.
    PQsetSingleRowMode(m_handle.get());
    try {
        Reply reply = receive(sql, decoding);
        reply.result.executionTime = double(timer.nsecsElapsed()) / 1e9;
        return reply;
    } catch (...) {
        // Must finish before the error is passed on, or the next command on this connection would
        // be refused.
        discardResults();
        throw;
    }
}

PostgreSQLConnection::Reply PostgreSQLConnection::receive(const QString &sql, Decoding decoding)
{
    ServerWarnings warnings;
    const PQnoticeReceiver usualReceiver = PQsetNoticeReceiver(m_handle.get(), noteWarning, &warnings);
    // The receiver writes to the local warnings, so it must not stay installed after this function
    // returns or throws.
    const auto restore = qScopeGuard([&] { PQsetNoticeReceiver(m_handle.get(), usualReceiver, nullptr); });
    std::optional<Reply> last;
    TransactionCommands commands(sql);
    ScriptProgress progress(DatabaseType::postgresql);
    // The first collects the statement that is being read. The second keeps the finished one,
    // whose column formats may still change after the loop.
    std::optional<RowCollector> rows, lastRows;
    int resultCount = 0;
    while (const Result result = nextResult()) {
        switch (PQresultStatus(result.get())) {
        case PGRES_SINGLE_TUPLE:
        case PGRES_TUPLES_OK:
            // Rows arrive one to a result, followed by a PGRES_TUPLES_OK without rows that closes
            // the statement. For a SELECT of two rows that makes three results, and the collector
            // is created at the first.
            if (!rows)
                rows.emplace(result.get(), decoding);
            rows->add(result.get());
            if (PQresultStatus(result.get()) == PGRES_SINGLE_TUPLE)
                break;
            [[fallthrough]];
        case PGRES_COMMAND_OK:
            // Replaces the reply of the statement before. After SELECT 1; SELECT 2 the rows of the
            // second are returned, and the count of 2 results is passed on to note what is hidden.
            last = Reply { .result = rows ? rows->result() : QueryResult(),
                           .commandTag = PQcmdStatus(result.get()),
                           .affectedRowCount = parseInteger(PQcmdTuples(result.get())).value_or(0),
                           .isQuery = rows.has_value() };
            mayHaveNewSettings |= QStringList { "SET", "RESET", "DISCARD ALL" }.contains(last->commandTag);
            progress.add(commands.behind(last->commandTag), changedRowCount(*last));
            resultCount += last->result.columns.isEmpty() ? 0 : 1;
            lastRows = std::exchange(rows, std::nullopt);
            break;
        // The loop goes on and meets the server's error for the COPY as its next result.
        case PGRES_COPY_IN: refuseCopyInput(m_handle.get()); break;
        case PGRES_COPY_OUT: throw copyCannotBeShown();
        case PGRES_EMPTY_QUERY: throw DatabaseError::queryFailed("No SQL statement to execute");
        // The error also takes along what the script had carried out up to then.
        default: throw failure(result.get()).after(progress.carriedOut());
        }
    }
    // Not a single statement was answered, so the message has to come from the connection.
    if (!last)
        throw failure(nullptr);
    // set_config is called within a statement such as SELECT, whose tag does not give it away.
    mayHaveNewSettings |= sql.contains("set_config", Qt::CaseInsensitive);
    last->result.changedRowCount = progress.changedRows();
    last->result.warnings = warnings;
    noteHiddenResults(last->result, resultCount);
    // Must be read before geometries are looked up: that may start another exchange, which returns
    // to UTF-8 and would hide the encoding in which these rows came.
    const QByteArray encodingOfRows = foreignEncoding(); // the next exchange sets it back
    // The collector shares its rows with the reply, so formats set here show up there. Recoding
    // comes afterwards, because it copies the formats into new rows.
    if (lastRows && decoding == Decoding::forDisplay)
        lastRows->findGeometries([this](Oid type) { return geometryFormat(type); });
    if (!encodingOfRows.isEmpty())
        last->result = recodedFrom(encodingOfRows, last->result);
    return *last;
}

const ColumnFormat *PostgreSQLConnection::geometryFormat(Oid type)
{
    // A stored null is an answer too: the type is known to be no geometry and is not asked about
    // again.
    if (const auto known = m_geometryFormats.find(type); known != m_geometryFormats.end())
        return known->second;
    // In pipeline mode the replies to other queries may still be due, and a statement run here
    // would get mixed up with them. Nothing is stored, so the type can be looked up later.
    if (PQpipelineStatus(m_handle.get()) != PQ_PIPELINE_OFF)
        return nullptr;
    try {
        const Reply reply = runStatement("SELECT typname FROM pg_catalog.pg_type WHERE oid = $1 AND typtype = 'b'", {},
                                         { QString::number(type) });
        const bool isBaseType = reply.result.rowCount > 0;
        // A type that is not found, or is no base type, is remembered as null.
        return m_geometryFormats[type]
            = isBaseType ? PostgreSQLTypes::geometryFormat(reply.result.rows->bytes(0, 0)) : nullptr;
    } catch (const DatabaseError &error) {
        // The user's own statement has succeeded, and must not seem to have failed.
        logError("PGEngine", "A type could not be looked up: " + errorMessage(error));
        return nullptr;
    }
}

// Fills the cache from rows of type id and type name, which spares a query for each of these types
// later.
void PostgreSQLConnection::noteGeometries(const QueryResult &types)
{
    for (qsizetype row = 0; row < types.rows->count(); ++row)
        m_geometryFormats[Oid(parseInteger(types.rows->bytes(row, 0)).value_or(0))]
            = PostgreSQLTypes::geometryFormat(types.rows->bytes(row, 1));
}

// Text is sent as UTF-8, so the encoding that the server expects must be set back after a
// statement has changed it.
void PostgreSQLConnection::returnToUTF8()
{
    // In a failed transaction the server refuses SET, and that error would keep even a ROLLBACK
    // from being sent.
    if (foreignEncoding().isEmpty() || isInFailedTransaction())
        return;
    const Result result(PQexec(m_handle.get(), "SET client_encoding = 'UTF8'"), PQclear);
    if (PQresultStatus(result.get()) != PGRES_COMMAND_OK)
        throw failure(result.get());
}

// Uses the value that the server last reported, without asking it. Empty means UTF-8, or that
// nothing has been reported.
QByteArray PostgreSQLConnection::foreignEncoding() const
{
    const QByteArray encoding = PQparameterStatus(m_handle.get(), "client_encoding");
    return encoding == "UTF8" ? QByteArray() : encoding;
}

void PostgreSQLConnection::discardResults()
{
    // One request to cancel is enough: the first row sends it, and the rows already on their way
    // are just thrown away.
    bool isCancelled = false;
    // A COPY has to be ended in its own way, because libpq would otherwise report the same COPY
    // state again and this loop would not end.
    while (const Result result = nextResult()) {
        if (PQstatus(m_handle.get()) == CONNECTION_BAD)
            return;
        // Rows that found no room may go on for hours.
        if (PQresultStatus(result.get()) == PGRES_SINGLE_TUPLE && !std::exchange(isCancelled, true))
            endAtAnyCost(m_canceller);
        else if (PQresultStatus(result.get()) == PGRES_COPY_IN)
            refuseCopyInput(m_handle.get());
        else if (PQresultStatus(result.get()) == PGRES_COPY_OUT)
            discardCopyOutput(m_handle.get());
    }
}

PostgreSQLConnection::Result PostgreSQLConnection::nextResult()
{
    // Null means that the command is finished. Each result is freed by PQclear when its holder
    // goes.
    Result result { PQgetResult(m_handle.get()), PQclear };
    // When it fails to send, libpq takes the line for sound until somebody reads, and gives no result any more.
    if (result && PQresultStatus(result.get()) == PGRES_FATAL_ERROR)
        PQconsumeInput(m_handle.get());
    return result;
}

// Makes an error from a result, or from the connection's last message if there is none. A lost
// connection becomes a different kind of error from a failed statement. FATAL is checked as well
// because it can arrive while libpq still holds the connection for good. Without a result, the
// fields read from it are null, so the state code is missing and the status alone decides.
DatabaseError PostgreSQLConnection::failure(const PGresult *result) const
{
    QString message = fromUtf8(result ? PQresultErrorMessage(result) : PQerrorMessage(m_handle.get())).trimmed();
    if (message.isEmpty())
        message = "Unknown error";
    // The server announces with this severity that it is about to hang up.
    const bool isLost = PQstatus(m_handle.get()) == CONNECTION_BAD
        || qstrcmp(PQresultErrorField(result, PG_DIAG_SEVERITY_NONLOCALIZED), "FATAL") == 0;
    const char *sqlState = PQresultErrorField(result, PG_DIAG_SQLSTATE);
    if (!isLost)
        return DatabaseError::queryFailed(message, sqlState);
    message.replace("\n\t", "\n"); // libpq indents its hints for a terminal
    return DatabaseError::connectionLost(message, sqlState);
}
