#include "engines/sql/mysql/SplitSQLStatements.h"

#include "model/sql/SQLLexer.h"

QList<QStringView> splitSQLStatements(QStringView script)
{
    QList<QStringView> statements;
    qsizetype start = 0;
    bool hasContent = false;
    const auto endStatementAt = [&](qsizetype end) {
        if (std::exchange(hasContent, false))
            statements << script.sliced(start, end - start).trimmed();
        start = end + 1;
    };

    SQLLexer lexer(script, DatabaseType::mysql);
    while (const auto token = lexer.next()) {
        if (token->isSymbol(';'))
            endStatementAt(token->position);
        else if (!token->isComment())
            hasContent = true;
    }
    endStatementAt(script.size());
    return statements;
}
