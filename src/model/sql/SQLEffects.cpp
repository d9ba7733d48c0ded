#include "model/sql/SQLEffects.h"

#include "model/engine/ScriptProgress.h"

#include <QRegularExpression>

/// In the code of a DO, which is a text itself. Texts within it count too: EXECUTE 'DROP TABLE ' || name.
static std::optional<QString> destructiveWordInBlock(const SQLToken &code)
{
    static const QRegularExpression words(R"((?i)(?<!\bON )\b(DROP|TRUNCATE|DELETE)\b)");
    const auto found = words.match(code.text.toString());
    return found.hasMatch() ? std::optional(found.captured(1).toUpper()) : std::nullopt;
}

/// DELETE ON, DELETE, and DELETE OR name a privilege or what fires a trigger, DELETE USING and DELETE TO what a policy is
/// for, and TRUNCATE( is MySQL's function that shortens a number. The lexer stands behind the word.
static bool isCommand(const SQLToken &word, SQLLexer lexer)
{
    auto next = lexer.next();
    while (next && next->isComment())
        next = lexer.next();
    return !next
        || !(next->isAnyWord({ u"ON", u"OR", u"USING", u"TO" }) || next->isSymbol(',')
             || (next->isSymbol('(') && word.isWord(u"TRUNCATE")));
}

static std::optional<QString> destructiveWord(SQLLexer lexer)
{
    SQLToken previous;
    bool isBlock = false;
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        if (previous.text.isEmpty() || previous.isSymbol(';'))
            isBlock = token->isWord(u"DO");
        if (isBlock && token->kind == SQLToken::Kind::string) {
            if (auto keyword = destructiveWordInBlock(*token))
                return keyword;
        }
        if ((token->isAnyWord({ u"DROP", u"TRUNCATE" }) || (token->isWord(u"DELETE") && !previous.isWord(u"ON")))
            && isCommand(*token, lexer))
            return token->text.toString().toUpper();
        if (token->kind == SQLToken::Kind::executableComment) {
            if (auto keyword = destructiveWord(SQLLexer::insideComment(*token)))
                return keyword;
        }
        previous = *token;
    }
    return std::nullopt;
}

std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect)
{
    const auto keyword = destructiveWord({ sql, dialect });
    // With standard_conforming_strings off, the server reads on behind such a quote, as MySQL does.
    const bool dependsOnSetting = dialect == DatabaseType::postgresql && sql.contains(u"\\'");
    return keyword || !dependsOnSetting ? keyword : destructiveWord({ sql, DatabaseType::mysql });
}

bool mayChangeData(QStringView statement, DatabaseType dialect)
{
    if (!SQLLexer::firstWord(statement, dialect).isAnyWord({ u"SELECT", u"WITH", u"VALUES", u"TABLE" }))
        return true;
    bool isLockClause = false; // FOR UPDATE, FOR NO KEY UPDATE
    for (SQLLexer lexer(statement, dialect); const auto token = lexer.next();) {
        if (token->isComment())
            continue;
        if (token->kind == SQLToken::Kind::executableComment || (token->isWord(u"UPDATE") && !isLockClause)
            || token->isAnyWord({ u"INSERT", u"DELETE", u"MERGE", u"INTO" }))
            return true;
        isLockClause = token->isAnyWord({ u"FOR", u"KEY" });
    }
    return false;
}

static bool isSchemaCommand(const SQLToken &word, DatabaseType dialect)
{
    if (word.isAnyWord({ u"CREATE", u"ALTER", u"DROP", u"RENAME" }))
        return true;
    if (dialect == DatabaseType::mysql)
        return word.isWord(u"USE");
    // Only PostgreSQL keeps such a change open from one run to the next.
    return dialect == DatabaseType::postgresql && word.isAnyWord({ u"ROLLBACK", u"ABORT", u"RESET", u"DISCARD" });
}

static bool onlyReads(const QList<SQLToken> &statement)
{
    const SQLToken &command = statement.first();
    return command.isAnyWord({ u"SELECT", u"VALUES", u"TABLE", u"SHOW", u"USE", u"DESCRIBE", u"DESC" })
        // MariaDB's SET STATEMENT … FOR UPDATE …
        || (command.isAnyWord({ u"WITH", u"SET" }) && std::ranges::none_of(statement, changesRows));
}

bool maySaveChanges(QStringView sql, DatabaseType dialect, bool isInTransaction)
{
    for (const QList<SQLToken> &statement : SQLLexer::statements(sql, dialect)) {
        const SQLToken &command = statement.first();
        if (command.isAnyWord({ u"COMMIT", u"END", u"PREPARE" }))
            return true;
        // In MySQL most other commands commit an open transaction first.
        const bool staysOpen = isInTransaction && (dialect != DatabaseType::mysql || changesRows(command));
        if (command.isAnyWord({ u"BEGIN", u"START" }))
            isInTransaction = true;
        else if (command.isAnyWord({ u"ROLLBACK", u"ABORT" }))
            isInTransaction = statement.value(1).isWord(u"TO");
        else if (!staysOpen && !onlyReads(statement))
            return true;
    }
    return false;
}

bool mayChangeSchema(QStringView sql, DatabaseType dialect)
{
    std::optional<SQLToken> command;
    SQLLexer lexer(sql, dialect);
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        if (!command && isSchemaCommand(*token, dialect))
            return true;
        if (dialect == DatabaseType::postgresql) {
            // Also as the argument of set_config.
            const bool isSearchPath = token->text.contains(u"search_path", Qt::CaseInsensitive);
            const bool isSet = command && command->isWord(u"SET");
            if (isSearchPath || (isSet && token->isAnyWord({ u"SCHEMA", u"ROLE", u"AUTHORIZATION" })))
                return true;
        }
        if (token->isSymbol(';'))
            command.reset();
        else if (!command)
            command = token;
    }
    return false;
}
