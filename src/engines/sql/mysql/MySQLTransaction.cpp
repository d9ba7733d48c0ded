#include "engines/sql/mysql/MySQLTransaction.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLUndoing.h"
#include "platform/Log.h"

#include <mysqld_error.h>

namespace {

/// Outside a strict SQL mode the server cuts or replaces a value that does not fit its column, and only warns.
void checkValuesWereKept(const QueryResult &warnings)
{
    static const QList<qint64> adjustments { ER_BAD_NULL_ERROR,   ER_WARN_DATA_OUT_OF_RANGE,
                                             WARN_DATA_TRUNCATED, ER_TRUNCATED_WRONG_VALUE,
                                             ER_DATA_TOO_LONG,    ER_TRUNCATED_WRONG_VALUE_FOR_FIELD };
    for (qsizetype row = 0; row < warnings.rows->count(); ++row) {
        const auto text = [&](int column) { return warnings.value(row, column).description(); };
        if (text(0) == "Warning" && adjustments.contains(text(1).toLongLong()))
            throw DatabaseError::queryFailed("A value does not fit its column: " + text(2));
    }
}

/// One attempt at a transaction. Its statements go off one by one, or many together: then the server carries out also those
/// behind a failure, so that none may wait for a lock for long. Changes go together only where a ROLLBACK undoes them all.
class Attempt {
public:
    /// Thrown before anything has changed for good, when together they would do harm or do not tell enough.
    struct MustGoOneByOne { };

    Attempt(MySQLConnection &connection, const QList<TransactionStatement> &statements, bool isTogether,
            const std::stop_token &stop)
        : m_connection(connection),
          m_statements(statements),
          m_isTogether(isTogether),
          m_suspendsAutocommit(connection.hasAutocommit()),
          m_stop(stop)
    {
    }

    ~Attempt()
    {
        if (m_suspendsAutocommit)
            MySQLTransaction::resumeAutocommit(m_connection);
        if (m_isImpatient)
            m_connection.runQuietly(MySQLTransaction::usualPatience);
    }

    Q_DISABLE_COPY_MOVE(Attempt)

    /// Whether a table without transactions may have kept changes.
    bool mayHaveSaved() const { return m_hasSentChanges && !m_isSurelyUndone; }

    void run()
    {
        for (qsizetype begin = 0, size = portionSize(); begin < m_statements.size(); begin += size)
            check(m_statements.mid(begin, size), begin == 0);
        if (m_isTogether && !m_isSurelyUndone)
            goOnOneByOne();
        for (qsizetype begin = 0, size = portionSize(); begin < m_statements.size(); begin += size)
            change(m_statements.mid(begin, size), begin + size >= m_statements.size());
    }

private:
    qsizetype portionSize() const { return !m_isTogether ? 1 : m_connection.isMariaDB() ? 500 : 50; }

    void goOnOneByOne()
    {
        m_isTogether = false;
        m_connection.runQuietly(MySQLTransaction::usualPatience);
        m_isImpatient = false;
    }

    void check(const QList<TransactionStatement> &portion, bool isFirst)
    {
        QStringList texts = isFirst ? beginning() : QStringList();
        const qsizetype settingCount = texts.size();
        for (const TransactionStatement &statement : portion) {
            if (statement.shownCells)
                texts << statement.shownCells->query;
        }
        const CancelOnStop cancel = MySQLExecution::cancelling(m_connection, m_stop);
        MySQLPipeline answers(m_connection, texts);
        for (qsizetype setting = 0; setting < settingCount; ++setting)
            readSetting(answers);
        checkShownCells(portion, [&](const QString &) { return next(answers); });
    }

    QStringList beginning() const
    {
        QStringList texts;
        texts << MySQLUndoing::queries(m_statements);
        if (m_isTogether)
            texts << MySQLTransaction::shortPatience(m_connection.isMariaDB() ? 0 : 1);
        if (m_suspendsAutocommit)
            texts << MySQLTransaction::suspendingAutocommit;
        return texts;
    }

    /// Or what is known of a table.
    void readSetting(MySQLPipeline &answers)
    {
        try {
            const QueryResult answer = answers.next();
            m_isSurelyUndone &= answer.columns.isEmpty() || MySQLUndoing::isSure(answer);
        } catch (const DatabaseError &error) {
            if (!m_isTogether || error.kind() != DatabaseError::Kind::queryFailed)
                throw;
            throw MustGoOneByOne();
        }
    }

    void change(const QList<TransactionStatement> &portion, bool isLast)
    {
        QStringList texts;
        for (const TransactionStatement &statement : portion) {
            if (asksForNumber(statement))
                texts << "DO LAST_INSERT_ID(0)";
            texts << statement.sql << "SHOW WARNINGS";
            if (asksForRow(statement))
                texts << statement.storedRow->query;
        }
        const bool isToBePatient = m_isImpatient && isLast; // the COMMIT may have to wait for a backup
        if (isToBePatient)
            texts << MySQLTransaction::usualPatience;
        const CancelOnStop cancel = MySQLExecution::cancelling(m_connection, m_stop);
        MySQLPipeline answers(m_connection, texts);
        m_hasSentChanges = true;
        for (const TransactionStatement &statement : portion)
            runForRow(statement, [&] { checkChange(statement, answers); });
        if (isToBePatient) {
            readSetting(answers);
            m_isImpatient = false;
        }
    }

    void checkChange(const TransactionStatement &statement, MySQLPipeline &answers) const
    {
        if (asksForNumber(statement))
            next(answers);
        next(answers);
        const qint64 changedRows = m_connection.foundRows();
        const QueryResult warnings = next(answers);
        const QueryResult row = asksForRow(statement) ? next(answers) : QueryResult();
        checkValuesWereKept(warnings);
        checkRowCount(statement, changedRows, [this](const QString &sql) {
            if (m_isTogether)
                throw MustGoOneByOne(); // later changes have been made by now
            return m_connection.execute(sql);
        });
        // A row always gets in; but its key may have been stored in another form than typed, and does not find it then.
        if (asksForRow(statement))
            statement.storedRow->answer = row.rowCount == 1 ? std::make_shared<const QueryResult>(row) : nullptr;
    }

    static bool asksForRow(const TransactionStatement &statement)
    {
        return statement.storedRow && !statement.storedRow->query.isEmpty();
    }

    /// Where a trigger gives the number, the server still names the one of an earlier row.
    static bool asksForNumber(const TransactionStatement &statement)
    {
        return asksForRow(statement) && statement.storedRow->query.contains("LAST_INSERT_ID()");
    }

    QueryResult next(MySQLPipeline &answers) const
    {
        try {
            return answers.next();
        } catch (const DatabaseError &error) {
            if (m_isTogether && error.sqlState() == lockNotAvailable)
                throw MustGoOneByOne(); // with the usual patience
            throw;
        }
    }

    MySQLConnection &m_connection;
    const QList<TransactionStatement> &m_statements;
    bool m_isTogether;
    const bool m_suspendsAutocommit;
    const std::stop_token &m_stop;
    bool m_isImpatient = m_isTogether;
    bool m_isSurelyUndone = true;
    bool m_hasSentChanges = false;
};

}

namespace MySQLTransaction {

QString shortPatience(qint64 seconds)
{
    return QString("SET @brindle_patience = @@lock_wait_timeout, @brindle_row_patience = @@innodb_lock_wait_timeout, "
                   "SESSION lock_wait_timeout = %1, SESSION innodb_lock_wait_timeout = %1")
        .arg(seconds);
}

bool rollBack(MySQLConnection &connection, const QString &command)
{
    try {
        connection.execute(command);
        return !connection.hasWarnings();
    } catch (const DatabaseError &error) {
        // The connection is broken, and the server rolls back by itself.
        logError("MySQLEngine", "Could not roll back: " + error.detail());
        return true;
    }
}

static void run(MySQLConnection &connection, const QList<TransactionStatement> &statements, bool isTogether,
                const std::stop_token &stop)
{
    if (connection.isInTransaction())
        throw transactionIsOpen();
    Attempt attempt(connection, statements, isTogether, stop);
    try {
        attempt.run();
        EngineQueue::throwIfCancelled(stop);
        reportingUnknownOutcome(connection, [&] { connection.execute(commit); }, [] { return true; });
    } catch (const DatabaseError &error) {
        if (error.kind() == DatabaseError::Kind::connectionLost && attempt.mayHaveSaved())
            throw DatabaseError::outcomeUnknown();
        if (rollBack(connection))
            throw;
        throw DatabaseError::partlySaved(error);
    } catch (const Attempt::MustGoOneByOne &) {
        rollBack(connection);
        throw;
    }
}

void run(MySQLConnection &connection, const QList<TransactionStatement> &statements, const std::stop_token &stop)
{
    try {
        run(connection, statements, statements.size() > 1, stop);
    } catch (const Attempt::MustGoOneByOne &) {
        run(connection, statements, false, stop);
    }
}

}
