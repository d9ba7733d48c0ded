#include "engines/sql/mysql/SplitSQLStatements.h"

#include "model/sql/SQLLexer.h"

namespace {

/// Follows one statement, to tell the semicolons in the body of a routine, trigger or event from the one that ends it.
class StatementReader {
public:
    /// Takes the next token; comments are left out.
    void read(const SQLToken &token)
    {
        const SQLToken previous = std::exchange(m_previous, token);
        if (m_kind == Kind::unknown)
            m_kind = kindAfter(previous);
        // In NEW.end and the like they are names.
        else if (m_kind == Kind::definesRoutine && !previous.isSymbol('.'))
            followBlocks(previous);
    }

    bool isInBlock() const { return !m_openBlocks.isEmpty(); }

private:
    enum class Kind { unknown, definesRoutine, other };
    enum class Block { begin, caseOf };

    Kind kindAfter(const SQLToken &previous) const
    {
        const SQLToken &token = m_previous;
        if (previous.text.isEmpty())
            return token.isAnyWord({ u"CREATE", u"ALTER" }) ? Kind::unknown : Kind::other;
        if (token.isAnyWord({ u"PROCEDURE", u"FUNCTION", u"TRIGGER", u"EVENT", u"PACKAGE" }))
            return Kind::definesRoutine;
        const bool isOfDefiner = token.kind != SQLToken::Kind::word || previous.isSymbol('=') || previous.isSymbol('@');
        const bool leavesOpen = isOfDefiner || token.isAnyWord({ u"OR", u"REPLACE", u"DEFINER", u"AGGREGATE" });
        return leavesOpen ? Kind::unknown : Kind::other;
    }

    void followBlocks(const SQLToken &previous)
    {
        const SQLToken &token = m_previous;
        // What an END closes shows only behind it: END IF and its like close what is not counted here.
        if (m_endsBlock && !token.isAnyWord({ u"IF", u"LOOP", u"REPEAT", u"WHILE" }))
            m_openBlocks.removeLast();
        m_endsBlock = false;

        if (token.isWord(u"BEGIN"))
            m_openBlocks << Block::begin;
        else if (token.isWord(u"CASE") && !previous.isWord(u"END"))
            m_openBlocks << Block::caseOf;
        else if (token.isWord(u"END") && isInBlock())
            m_endsBlock = m_openBlocks.last() == Block::caseOf || previous.isSymbol(';') || previous.isWord(u"BEGIN");
    }

    Kind m_kind = Kind::unknown;
    SQLToken m_previous;
    QList<Block> m_openBlocks;
    bool m_endsBlock = false;
};

}

QList<QStringView> splitSQLStatements(QStringView script)
{
    QList<QStringView> statements;
    qsizetype start = 0;
    bool hasContent = false;
    StatementReader statement;
    const auto endStatementAt = [&](qsizetype end) {
        if (std::exchange(hasContent, false))
            statements << script.sliced(start, end - start).trimmed();
        start = end + 1;
        statement = {};
    };

    SQLLexer lexer(script, DatabaseType::mysql);
    while (const auto token = lexer.next()) {
        if (token->isComment())
            continue;
        statement.read(*token);
        if (token->isSymbol(';') && !statement.isInBlock())
            endStatementAt(token->position);
        else
            hasContent = true;
    }
    endStatementAt(script.size());
    return statements;
}
