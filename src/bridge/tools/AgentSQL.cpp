#include "bridge/tools/AgentSQL.h"

#include "model/sql/PlainReading.h"
#include "model/sql/ReadOnlySQLQuery.h"

bool isWriteStatement(const QString &sql)
{
    static constexpr std::array writeKeywords
        = { u"INSERT", u"UPDATE", u"DELETE", u"DROP", u"ALTER", u"TRUNCATE", u"CREATE", u"GRANT", u"REVOKE" };
    const QStringView text = QStringView(sql).trimmed();
    return std::ranges::any_of(writeKeywords,
                               [text](QStringView word) { return text.startsWith(word, Qt::CaseInsensitive); });
}

static bool isReadingStatement(const QList<SQLToken> &tokens, DatabaseType dialect)
{
    // A read-only transaction does not keep MySQL from writing INTO a file.
    const auto mayWriteFile = [](const SQLToken &token) {
        return token.isWord(u"INTO") || token.kind == SQLToken::Kind::executableComment;
    };
    if (dialect == DatabaseType::mysql && std::ranges::any_of(tokens, mayWriteFile))
        return false;

    const auto first = std::ranges::find_if(tokens, [](const SQLToken &token) { return !token.isSymbol('('); });
    if (first == tokens.end())
        return false;
    if (first->isWord(u"PRAGMA"))
        return plainlyReads(tokens, dialect); // a setting is also changed by an argument in brackets
    return first->isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE", u"SHOW", u"DESCRIBE", u"DESC", u"EXPLAIN" });
}

static TransactionPart transactionPart(const QList<QList<SQLToken>> &statements)
{
    const auto begins = [](const QList<SQLToken> &tokens) {
        return tokens[0].isWord(u"BEGIN") || (tokens[0].isWord(u"START") && tokens.value(1).isWord(u"TRANSACTION"));
    };
    const auto ends = [](const QList<SQLToken> &tokens) {
        return tokens[0].isAnyWord({ u"COMMIT", u"END", u"ROLLBACK", u"ABORT" });
    };
    if (statements.isEmpty())
        return TransactionPart::none;
    if (begins(statements.first()))
        return ends(statements.last()) ? TransactionPart::whole : TransactionPart::beginning;
    return ends(statements.first()) ? TransactionPart::end : TransactionPart::none;
}

static SessionTrace sessionTrace(const QList<SQLToken> &tokens, DatabaseType dialect)
{
    const SQLToken &command = tokens[0];
    const bool isMySQL = dialect == DatabaseType::mysql;
    const auto isAboutLock = [](const SQLToken &token) { return token.isAnyWord({ u"LOCK", u"EXPORT" }); };
    if (isMySQL && command.isAnyWord({ u"LOCK", u"FLUSH" }) && std::ranges::any_of(tokens, isAboutLock))
        return SessionTrace::tableLocks;

    bool isSetting = command.isAnyWord({ u"USE", u"RESET", u"DISCARD", u"UNLOCK", u"ATTACH", u"DETACH" });
    if (command.isWord(u"SET")) // some only for a statement or a transaction
        isSetting = !(isMySQL ? tokens.value(1).isWord(u"STATEMENT")
                              : tokens.value(1).isAnyWord({ u"LOCAL", u"CONSTRAINTS" }));
    else if (command.isWord(u"PRAGMA"))
        isSetting = !isReadingStatement(tokens, dialect);
    return isSetting ? SessionTrace::settings : SessionTrace::none;
}

AgentText readAgentText(const QString &sql, DatabaseType dialect)
{
    const auto namesChange = [](const QList<SQLToken> &tokens) {
        return std::ranges::any_of(tokens, [](const SQLToken &token) {
            return token.isAnyWord({ u"INSERT", u"UPDATE", u"DELETE", u"MERGE", u"INTO" });
        });
    };
    const QList<QList<SQLToken>> statements = SQLLexer::statements(sql, dialect);
    const bool isReading = std::ranges::all_of(
        statements, [dialect](const QList<SQLToken> &tokens) { return isReadingStatement(tokens, dialect); });
    SessionTrace trace = SessionTrace::none;
    for (const QList<SQLToken> &tokens : statements)
        trace = std::max(trace, sessionTrace(tokens, dialect));
    const bool mayWrite = !isReading || statements.size() > 1 || std::ranges::any_of(statements, namesChange);
    return { isReading, mayWrite, transactionPart(statements), trace };
}

LimitedSQL limitedSQL(const QString &sql, qint64 limit, DatabaseType dialect)
{
    const QString trimmed = sql.trimmed();
    if (ReadOnlySQLQuery::hasRowLimit(trimmed, dialect))
        return { trimmed, std::nullopt };
    return { ReadOnlySQLQuery::withRowLimit(trimmed, limit, dialect).value_or(trimmed), limit };
}
