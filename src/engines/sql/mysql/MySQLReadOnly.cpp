#include "engines/sql/mysql/MySQLReadOnly.h"

#include "engines/sql/LostConnection.h"
#include "engines/sql/TransactionRules.h"
#include "engines/sql/mysql/MySQLExecution.h"
#include "engines/sql/mysql/MySQLPipeline.h"
#include "engines/sql/mysql/MySQLTransaction.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/sql/SQLEffects.h"

#include <QRegularExpression>

/// A read-only session keeps these statements from changing tables. It does not keep a SELECT from reading or writing a
/// file, and SET STATEMENT, CALL, EXECUTE and compound statements can lift it.
static bool isBoundByReadOnlySession(const QString &sql)
{
    // Anywhere in the text, since the function is also found by its quoted name.
    static const QRegularExpression fileReader(R"((?i)\bLOAD_FILE\b)");
    // With a backslash or a bracket about, it depends on the server's SQL mode what is quoted.
    const bool mayHideFile = (sql.contains('\\') || sql.contains('['))
        && (sql.contains("OUTFILE", Qt::CaseInsensitive) || sql.contains("DUMPFILE", Qt::CaseInsensitive));
    QList<SQLToken> tokens = SQLLexer::tokenize(sql, DatabaseType::mysql);
    tokens.removeIf([](const SQLToken &token) { return token.isComment() || token.isSymbol('('); });
    const auto mayWriteFile = [](const SQLToken &token) {
        return token.kind == SQLToken::Kind::executableComment || token.isAnyWord({ u"OUTFILE", u"DUMPFILE" });
    };
    return tokens.value(0).isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE", u"SHOW", u"DESCRIBE", u"DESC",
                                       u"EXPLAIN", u"INSERT", u"UPDATE", u"DELETE", u"REPLACE" })
        && std::ranges::none_of(tokens, mayWriteFile) && !mayHideFile && !sql.contains(fileReader);
}

void requireBoundByReadOnlySession(const QString &sql)
{
    if (!isBoundByReadOnlySession(sql))
        throw DatabaseError::refusedAsReadOnly("This statement cannot be run read-only.");
}

// Some statements end a read-only transaction and then run; a read-only session refuses them.
static QStringList beginReading()
{
    return { MySQLTransaction::shortPatience(agentsLockWait.count()), "SET SESSION TRANSACTION READ ONLY",
             "START TRANSACTION READ ONLY" };
}

void MySQLReader::requireKnownCommand(MySQLConnection &session, const QString &sql)
{
    if (effectsOf(SQLLexer::statements(sql, DatabaseType::mysql).value(0), DatabaseType::mysql).isKnown)
        return;
    try {
        session.execute("PREPARE unknown FROM "
                        + SQLMutationBuilder(DatabaseType::mysql).literal(DatabaseValue::text(sql)));
    } catch (const DatabaseError &error) {
        constexpr auto isMistake = "42000";
        if (error.sqlState() == isMistake)
            throw;
    }
}

std::unique_ptr<MySQLConnection> MySQLReader::takeSession(const MySQLLogin &login, const std::stop_token &stop)
{
    std::unique_ptr<MySQLConnection> session = std::exchange(m_session, nullptr);
    // After a sleep of this machine a line may be dead, and the system needs a minute to notice.
    const bool isFresh = std::chrono::system_clock::now() - m_lastUse < std::chrono::minutes(1);
    if (session && isFresh && !hasHungUp(session->socket()) && session->database() == login.database
        && session->readAnswersLeft())
        return session;
    session = std::make_unique<MySQLConnection>(login, stop);
    const CancelOnStop cancel = MySQLExecution::cancelling(*session, stop);
    const QStringList beginning = beginReading();
    MySQLPipeline statements(*session, beginning);
    for (qsizetype count = 0; count < beginning.size(); ++count)
        statements.next();
    return session;
}

void MySQLReader::keepSession(std::unique_ptr<MySQLConnection> session)
{
    session->resetQuietly();
    for (const QString &statement : beginReading())
        session->runQuietly(statement);
    m_session = std::move(session);
    m_lastUse = std::chrono::system_clock::now();
}
