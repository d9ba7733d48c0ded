/*
 * Classifies SQL statements by their words and tells what running a script could do: destroy,
 * save, commit, leave something in the session or change the schema. Apart from the search for
 * destructive keywords and mayCommit, the script functions let SQLLexer split the text, and most
 * look at each statement through effectsOf. That takes a base entry from a table by the first word
 * or two and then refines it by dialect and by the words further on. Commands that the table lacks
 * count as changing data. Helpers that call first() need a statement with at least one token,
 * which SQLLexer::statements and the loop over nextStatement provide.
 */
#include "model/sql/SQLEffects.h"

#include "model/sql/PlainReading.h"

#include <QHash>
#include <QRegularExpression>

using Tokens = QList<SQLToken>;
using Transaction = SQLEffects::Transaction;
using Trace = SQLEffects::Trace;

/// All commands, by their first word or their first two.
static const QHash<QString, SQLEffects> &commands()
{
    static const QHash<QString, SQLEffects> commands = [] {
        const std::pair<const char *, SQLEffects> kinds[] {
            { "SELECT, WITH, VALUES, TABLE, SHOW, DESCRIBE, DESC, EXPLAIN", { .isQuery = true } },
            { "INSERT, UPDATE, DELETE, REPLACE, MERGE, COPY, ANALYZE UPDATE, ANALYZE DELETE",
              { .changesRows = true, .changesData = true } },
            { "CREATE, ALTER, DROP, RENAME", { .changesData = true, .changesSchema = true } },
            { "TRUNCATE, COMMENT, GRANT, REVOKE, CALL, DO, EXECUTE, LOAD, REFRESH, ANALYZE, VACUUM, REINDEX, OPTIMIZE, "
              "CLUSTER, CHECKPOINT, FLUSH, KILL, LISTEN, UNLISTEN, NOTIFY, LOCK, BEGIN NOT, START SLAVE, START "
              "REPLICA, SET STATEMENT",
              { .changesData = true } },
            { "BEGIN, START", { .transaction = Transaction::begins } },
            { "COMMIT, END, PREPARE TRANSACTION", { .transaction = Transaction::commits } },
            { "ROLLBACK, ABORT", { .transaction = Transaction::rollsBack } },
            { "SAVEPOINT, RELEASE, PREPARE", {} },
            { "SET, RESET, DISCARD, USE, ATTACH, DETACH, PRAGMA", { .trace = Trace::settings } },
            { "UNLOCK", { .changesData = true, .trace = Trace::settings } },
        };
        QHash<QString, SQLEffects> table;
        for (const auto &[words, effects] : kinds) {
            // Only a comma with a blank separates entries, so "START SLAVE" stays one key with a
            // single blank in it, just as effectsOf builds its key for the lookup.
            for (const QString &command : QString(words).split(", "))
                table[command] = effects;
        }
        return table;
    }();
    return commands;
}

SQLEffects effectsOf(const SQLToken &command, const SQLToken &next)
{
    // The cautious default: a command that is in no list counts as changing data, so that
    // maySaveChanges reports it unless an open transaction holds it.
    constexpr SQLEffects ofUnknown { .isKnown = false, .changesData = true };
    const QString word = command.text.toString().toUpper();
    const QString secondWord = next.text.toString().toUpper();
    // The pair goes first, then the word alone. "START SLAVE" is found as a pair and changes data,
    // while "START TRANSACTION" is no key and falls back to "START", which begins a transaction.
    // Without a second word the key ends in a blank, matches nothing and falls back too.
    return commands().value(word + ' ' + secondWord, commands().value(word, ofUnknown));
}

static bool hasAnyWord(const Tokens &statement, std::initializer_list<QStringView> words)
{
    // Compares bare words at any depth of parentheses. Strings, quoted names and comments never
    // match, as they are tokens of other kinds.
    return std::ranges::any_of(statement, [words](const SQLToken &token) { return token.isAnyWord(words); });
}

/// Of a query, what the words behind the first one add.
static void addChanges(SQLEffects &effects, const Tokens &query, DatabaseType dialect)
{
    SQLToken previous;
    for (const SQLToken &token : query) {
        // SELECT … FOR UPDATE and FOR NO KEY UPDATE only lock rows, so an UPDATE right behind FOR
        // or KEY is no change. The words are looked for at any depth, since PostgreSQL can hide a
        // change in a WITH: WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d. An executable
        // comment counts as a change without a look at its content.
        const bool isLockClause = token.isWord(u"UPDATE") && previous.isAnyWord({ u"FOR", u"KEY" });
        effects.changesData |= token.kind == SQLToken::Kind::executableComment
            || (token.isAnyWord({ u"INSERT", u"UPDATE", u"DELETE", u"MERGE", u"INTO" }) && !isLockClause);
        // SELECT … INTO t
        effects.changesSchema |= dialect == DatabaseType::postgresql && token.isWord(u"INTO")
            && !previous.isAnyWord({ u"INSERT", u"MERGE" });
        previous = token;
    }
}

static bool isOnlyPlanned(const Tokens &statement)
{
    // EXPLAIN DELETE FROM t runs nothing, but EXPLAIN ANALYZE DELETE FROM t deletes. ANALYZE
    // counts anywhere in the statement, so that EXPLAIN (VERBOSE, ANALYZE) is found as well.
    return statement.first().isAnyWord({ u"EXPLAIN", u"DESCRIBE", u"DESC" })
        && !hasAnyWord(statement, { u"ANALYZE", u"ANALYSE" });
}

SQLEffects effectsOf(const Tokens &statement, DatabaseType dialect)
{
    const bool isMySQL = dialect == DatabaseType::mysql;
    // Steps over opening parentheses, so that (SELECT 1) UNION (SELECT 2) is classed by its
    // SELECT.
    const auto first = std::ranges::find_if(statement, [](const SQLToken &token) { return !token.isSymbol('('); });
    // Without a token other than "(" there is no command. The empty token is in no list, so the
    // result is that of an unknown command.
    if (first == statement.end())
        return effectsOf(SQLToken());
    const SQLToken command
        = first->kind == SQLToken::Kind::executableComment ? SQLLexer::firstWord(first->text, dialect) : *first;
    // value() gives an empty token when the statement has only one.
    const SQLToken next = statement.value(1);
    if (command.isWord(u"PRAGMA") && plainlyReads(statement, dialect))
        return { .isQuery = true };

    SQLEffects effects = effectsOf(command, next);
    if (effects.isQuery && !isOnlyPlanned(statement))
        addChanges(effects, statement, dialect);
    // ROLLBACK TO leaves the transaction open. Were it taken for a full rollback, maySaveChanges
    // would treat the changes behind it as saved at once.
    if (effects.transaction == Transaction::rollsBack && hasAnyWord(statement, { u"TO" }))
        effects.transaction = Transaction::none; // a savepoint
    // Outside MySQL these last no longer than the transaction. In MySQL, SET LOCAL is another way
    // to write SET SESSION, so the trace stays there.
    if (!isMySQL && command.isWord(u"SET") && next.isAnyWord({ u"LOCAL", u"CONSTRAINTS" }))
        effects.trace = Trace::none;
    // LOCK TABLES matches by its own first word. A FLUSH leaves locks only in forms such as FLUSH
    // TABLES WITH READ LOCK or FLUSH TABLES t FOR EXPORT; a plain FLUSH keeps the trace from the
    // table.
    if (isMySQL && command.isAnyWord({ u"LOCK", u"FLUSH" }) && hasAnyWord(statement, { u"LOCK", u"EXPORT" }))
        effects.trace = Trace::tableLocks;
    return effects;
}

/// In the code of a DO, which is a text itself. Texts within it count too: EXECUTE 'DROP TABLE ' || name.
static std::optional<QString> destructiveWordInBlock(const SQLToken &code)
{
    // The lookbehind passes over ON DELETE CASCADE, with exactly one blank between the words. This
    // is a search in raw text and not in tokens, so comments in the block count too.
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
        // Decided at the first token of each statement and kept up to the next semicolon, so that
        // the code is also found behind a LANGUAGE clause: DO LANGUAGE plpgsql $$…$$.
        if (previous.text.isEmpty() || previous.isSymbol(';'))
            isBlock = token->isWord(u"DO");
        if (isBlock && token->kind == SQLToken::Kind::string) {
            if (auto keyword = destructiveWordInBlock(*token))
                return keyword;
        }
        // A foreign key's ON DELETE is told by the word before, the other harmless uses by the
        // token behind.
        if ((token->isAnyWord({ u"DROP", u"TRUNCATE" }) || (token->isWord(u"DELETE") && !previous.isWord(u"ON")))
            && isCommand(*token, lexer))
            return token->text.toString().toUpper();
        // Goes one level deep at most, since insideComment gives a lexer that reads the marks of
        // further executable comments as symbols.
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
    // The second reading lets a backslash escape the quote. In SELECT 'a\''; DROP TABLE t; --' the
    // first reading sees one long string and no command, but the second ends the string before the
    // semicolon and finds DROP.
    return keyword || !dependsOnSetting ? keyword : destructiveWord({ sql, DatabaseType::mysql });
}

/// Of what the servers bring along, this is not for everybody who may read, but it saves nothing.
static bool isOfServer(const SQLToken &function)
{
    return function.isAnyWord({ u"SLEEP", u"BENCHMARK" }) || function.text.startsWith(u"pg_", Qt::CaseInsensitive);
}

/// Whoever writes a function can let it do anything.
static bool callsWhatMaySave(Tokens query, DatabaseType dialect)
{
    // A statement that is only planned calls none of its functions.
    if (isOnlyPlanned(query))
        return false;
    // Takes out the names but not their parentheses: SELECT pg_sleep(5) goes on to callsOnlyKnown
    // as SELECT (5). The query is passed by value for this.
    query.removeIf(isOfServer);
    return !callsOnlyKnown(query, dialect);
}

bool maySaveChanges(QStringView sql, DatabaseType dialect, bool isInTransaction)
{
    const bool isMySQL = dialect == DatabaseType::mysql;
    for (const Tokens &statement : SQLLexer::statements(sql, dialect)) {
        // The order of statements matters, as isInTransaction follows the script. In PostgreSQL,
        // BEGIN; DROP TABLE t saves nothing yet, so the answer is false; in MySQL the DROP
        // commits, so it is true.
        const SQLEffects effects = effectsOf(statement, dialect);
        // In MySQL most other commands commit an open transaction first, and BEGIN does.
        const bool staysOpen = isInTransaction && (!isMySQL || effects.changesRows || effects.isQuery);
        // A query that changes nothing by its own words may still do so through a function that it
        // calls.
        const bool changesData = effects.changesData || (effects.isQuery && callsWhatMaySave(statement, dialect));
        // A COMMIT counts even if the script has changed nothing, as it may save what earlier runs
        // left open.
        if (effects.transaction == Transaction::commits || (changesData && !staysOpen)
            || (effects.transaction == Transaction::begins && isInTransaction && isMySQL))
            return true;
        // After a full ROLLBACK no transaction is open, so a DELETE that follows is saved at once.
        if (effects.transaction != Transaction::none)
            isInTransaction = effects.transaction == Transaction::begins;
    }
    return false;
}

bool beginsTransaction(QStringView sql, DatabaseType dialect)
{
    // One opening statement is enough, even if a later COMMIT ends the transaction.
    return std::ranges::any_of(SQLLexer::statements(sql, dialect), [dialect](const Tokens &statement) {
        return effectsOf(statement, dialect).transaction == Transaction::begins;
    });
}

bool mayCommit(QStringView code)
{
    // CALL counts because the called procedure may commit by itself. The words must stand in the
    // code proper, as a string is a single token.
    return hasAnyWord(SQLLexer::tokenize(code, DatabaseType::postgresql), { u"COMMIT", u"CALL" });
}

bool maySavePart(QStringView sql, DatabaseType dialect, bool isInTransaction)
{
    const QList<Tokens> statements = SQLLexer::statements(sql, dialect);
    // PostgreSQL lets nothing commit within a transaction, which a script is too.
    if (statements.isEmpty() || (dialect == DatabaseType::postgresql && (isInTransaction || statements.size() > 1)))
        return false;
    const Tokens &statement = statements.first();
    const SQLToken &command = statement.first();
    switch (dialect) {
    // A procedure, a prepared statement or a BEGIN NOT ATOMIC block can run several statements,
    // each with its own commit.
    case DatabaseType::mysql:
        return command.isAnyWord({ u"CALL", u"EXECUTE" })
            || (command.isWord(u"BEGIN") && statement.value(1).isWord(u"NOT"));
    case DatabaseType::postgresql: {
        const auto isCommittingCode = [](const SQLToken &token) {
            // The code begins behind the opening quote or tag. In $body$BEGIN … the second "$" is
            // at 5, so the code starts at 6; in E'…' it starts behind the first quote.
            const qsizetype quote
                = token.text.startsWith(u'$') ? token.text.indexOf(u'$', 1) : token.text.indexOf(u'\'');
            return token.kind == SQLToken::Kind::string && mayCommit(token.text.sliced(quote + 1));
        };
        const bool isCommittingBlock = command.isWord(u"DO") && std::ranges::any_of(statement, isCommittingCode);
        // CREATE INDEX CONCURRENTLY and its like work in several transactions, so an early end can
        // leave a part behind, such as an invalid index.
        return command.isWord(u"CALL") || isCommittingBlock || hasAnyWord(statement, { u"CONCURRENTLY" });
    }
    default: return false;
    }
}

/// In PostgreSQL a change stays open from one run to the next, and names are found by a path.
static bool mayFindOtherNames(const Tokens &statement)
{
    const SQLToken &command = statement.first();
    const auto isAboutPath = [&](const SQLToken &token) { // also as the argument of set_config
        // contains() also sees into strings, which catches set_config('search_path', …). A change
        // of role matters because the path can hold "$user".
        return token.text.contains(u"search_path", Qt::CaseInsensitive)
            || (command.isWord(u"SET") && token.isAnyWord({ u"SCHEMA", u"ROLE", u"AUTHORIZATION" }));
    };
    // ROLLBACK can take back tables created in an earlier run, RESET can restore the path, and
    // DISCARD can drop temporary tables.
    return command.isAnyWord({ u"ROLLBACK", u"ABORT", u"RESET", u"DISCARD" })
        || std::ranges::any_of(statement, isAboutPath);
}

static bool furnishesSession(const Tokens &statement, DatabaseType dialect)
{
    const auto makesTemporary = [](const SQLToken &before, const SQLToken &word) {
        return word.isAnyWord({ u"TEMP", u"TEMPORARY" })
            && before.isAnyWord({ u"CREATE", u"REPLACE", u"INTO", u"GLOBAL", u"LOCAL" });
    };
    // adjacent_find hands over each token with its successor, so TEMP counts only right behind one
    // of these words and not as the name of a column.
    if (std::ranges::adjacent_find(statement, makesTemporary) != statement.end())
        return true;
    const SQLToken command = statement.first();
    // SESSION is optional in SET, so the name of the setting stands one token further on when it
    // is there.
    const SQLToken next = statement.value(statement.value(1).isWord(u"SESSION") ? 2 : 1);
    switch (dialect) {
    case DatabaseType::postgresql: // that of an application: the server does not list it
        // An application's setting has a dot in its name. In SET app.user = '1' the dot is token
        // 2, in SET SESSION app.user = '1' it is token 3.
        return command.isWord(u"SET") && !next.isWord(u"LOCAL")
            && (statement.value(2).isSymbol('.') || statement.value(3).isSymbol('.'));
    case DatabaseType::mysql: {
        const auto isComma = [](const SQLToken &token) { return token.isSymbol(','); };
        // With a comma, the statement sets something besides autocommit, as in SET autocommit = 0,
        // @x = 1, and then counts.
        const bool isChoice = next.isWord(u"AUTOCOMMIT") && std::ranges::none_of(statement, isComma);
        return command.isWord(u"SET") && !isChoice
            && !next.isAnyWord({ u"ROLE", u"NAMES", u"PASSWORD", u"GLOBAL", u"PERSIST", u"TRANSACTION" });
    }
    default:
        return command.isAnyWord({ u"ATTACH", u"PRAGMA" })
            && effectsOf(statement, dialect).trace != SQLEffects::Trace::none;
    }
}

bool furnishesSession(QStringView sql, DatabaseType dialect)
{
    return std::ranges::any_of(SQLLexer::statements(sql, dialect),
                               [dialect](const Tokens &statement) { return furnishesSession(statement, dialect); });
}

bool mayChangeSchema(QStringView sql, DatabaseType dialect)
{
    SQLLexer lexer(sql, dialect);
    // Takes one statement at a time, so the rest of a long script is not read once the answer is
    // known.
    for (auto statement = lexer.nextStatement(); !statement.isEmpty(); statement = lexer.nextStatement()) {
        if (effectsOf(statement, dialect).changesSchema
            || (dialect == DatabaseType::mysql && statement.first().isWord(u"USE"))
            || (dialect == DatabaseType::postgresql && mayFindOtherNames(statement)))
            return true;
    }
    return false;
}
