#include "model/sql/SplitSQLStatements.h"

#include "model/sql/SQLLexer.h"

namespace {

/// Follows one statement, to tell the semicolons in the body of a routine, trigger or event from the one that ends it.
class StatementReader {
public:
    /// Takes the next token; comments are left out.
    void read(const SQLToken &token)
    {
        m_beforePrevious = std::exchange(m_previous, std::exchange(m_token, token));
        if (m_kind == Kind::unknown)
            m_kind = kindSoFar();
        // In NEW.end and the like they are names.
        if (m_kind == Kind::holdsStatements && !m_previous.isSymbol('.'))
            followBlocks();
    }

    bool isInBlock() const { return !m_openBlocks.isEmpty(); }

private:
    enum class Kind { unknown, holdsStatements, other };
    enum class Block {
        /// BEGIN, IF … THEN and most loops, which end behind a semicolon.
        statements,
        /// CASE and REPEAT … UNTIL, which may end behind a value.
        endsAnywhere,
        /// From WHEN or ELSEIF to its THEN.
        condition,
    };

    Kind kindSoFar()
    {
        if (m_previous.text.isEmpty()) {
            // MariaDB runs these outside of routines too.
            if (m_token.isAnyWord({ u"IF", u"CASE", u"LOOP", u"WHILE", u"REPEAT", u"FOR" }))
                return Kind::holdsStatements;
            return m_token.isAnyWord({ u"CREATE", u"ALTER", u"BEGIN" }) ? Kind::unknown : Kind::other;
        }
        if (m_previous.isWord(u"BEGIN") && m_token.isWord(u"NOT")) {
            m_openBlocks << Block::statements;
            return Kind::holdsStatements;
        }
        if (m_token.isAnyWord({ u"PROCEDURE", u"FUNCTION", u"TRIGGER", u"EVENT", u"PACKAGE" }))
            return Kind::holdsStatements;
        const bool isOfDefiner
            = m_token.kind != SQLToken::Kind::word || m_previous.isSymbol('=') || m_previous.isSymbol('@');
        const bool leavesOpen
            = isOfDefiner || m_token.isAnyWord({ u"OR", u"REPLACE", u"DEFINER", u"AGGREGATE", u"TEMP", u"TEMPORARY" });
        return leavesOpen ? Kind::unknown : Kind::other;
    }

    void followBlocks()
    {
        const auto isIn = [this](Block block) { return isInBlock() && m_openBlocks.last() == block; };
        if (m_token.isWord(u"END")) {
            if (isIn(Block::endsAnywhere)
                || (isIn(Block::statements) && (m_previous.isSymbol(';') || m_previous.isWord(u"BEGIN"))))
                m_openBlocks.removeLast();
        } else if (m_token.isWord(u"THEN")) {
            // IF is a function too, but only the statement has a THEN of its own.
            if (isIn(Block::condition))
                m_openBlocks.removeLast();
            else
                m_openBlocks << Block::statements;
        } else if (isInBlock() && m_token.isAnyWord({ u"WHEN", u"ELSEIF" })) { // else it says when a trigger fires
            m_openBlocks << Block::condition;
        } else if (m_token.isWord(u"BEGIN") && m_token.depth == 0) {
            m_openBlocks << Block::statements;
        } else if (m_token.isWord(u"IN") && m_beforePrevious.isWord(u"FOR")) {
            m_openBlocks << Block::statements;
        } else if (m_previous.isWord(u"END")) {
            // These words say what has ended.
        } else if (m_token.isAnyWord({ u"LOOP", u"WHILE" })) {
            m_openBlocks << Block::statements;
        } else if (m_token.isAnyWord({ u"CASE", u"REPEAT" })) {
            m_openBlocks << Block::endsAnywhere;
        } else if (m_token.isSymbol('(') && m_previous.isWord(u"REPEAT") && !m_beforePrevious.isSymbol('.')) {
            m_openBlocks.removeLast(); // the function
        }
    }

    Kind m_kind = Kind::unknown;
    SQLToken m_token, m_previous, m_beforePrevious;
    QList<Block> m_openBlocks;
};

/// Gives each token of the code, and whether it ends a statement. Returns whether the text ends in a block.
template <typename Visit> bool readStatements(QStringView script, DatabaseType dialect, Visit visit)
{
    StatementReader statement;
    SQLLexer lexer(script, dialect);
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        statement.read(*token);
        const bool isEnd = token->isSymbol(';') && !statement.isInBlock();
        if (isEnd)
            statement = {};
        visit(*token, isEnd);
    }
    return statement.isInBlock();
}

}

QList<QStringView> splitSQLStatements(QStringView script, DatabaseType dialect)
{
    QList<QStringView> statements;
    qsizetype start = 0;
    bool hasContent = false;
    const auto endStatementAt = [&](qsizetype end) {
        if (std::exchange(hasContent, false))
            statements << script.sliced(start, end - start).trimmed();
        start = end + 1;
    };
    readStatements(script, dialect, [&](const SQLToken &token, bool isEnd) {
        if (isEnd)
            endStatementAt(token.position);
        else
            hasContent = true;
    });
    endStatementAt(script.size());
    return statements;
}

bool endsInBody(QStringView script, DatabaseType dialect)
{
    return readStatements(script, dialect, [](const SQLToken &, bool) { });
}
