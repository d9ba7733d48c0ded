#include "model/sql/SQLLexer.h"

#include "support/Testing.h"

using enum DatabaseType;

namespace {

/// Each token as the letter of its kind, "!" when it is not terminated, and its text.
QStringList spelledOut(const QString &sql, DatabaseType dialect)
{
    QStringList tokens;
    for (const SQLToken &token : SQLLexer::tokenize(sql, dialect)) {
        EXPECT_EQ(sql.mid(token.position, token.text.size()), token.text.toString());
        tokens << QChar("wnsqlbx."[int(token.kind)]) + QString(token.isTerminated ? " " : "! ") + token.text.toString();
    }
    return tokens;
}

}

TEST(SQLLexer, ReadsTextAsEachServerDoes)
{
    const std::tuple<DatabaseType, QString, QStringList> cases[] {
        { postgresql, "é_1$ 1.5e-3+.5 1e0into", { "w é_1$", "n 1.5e-3", ". +", "n .5", "n 1e0", "w into" } },
        { postgresql, R"('a''\' e'\'' "b""\" `)", { R"(s 'a''\')", R"(s e'\'')", R"(q "b""\")", ". `" } },
        { postgresql, "E'a' --c\n'\\'' '\\'", { "s E'a' --c\n'\\''", "s '\\'" } },
        { postgresql, "$1 $a$ $$ ; $a$ b$c$ $$x", { ". $", "n 1", "s $a$ $$ ; $a$", "w b$c$", "s! $$x" } },
        { postgresql, "/* /* */ */ --a\rb /*/", { "b /* /* */ */", "l --a", "w b", "b! /*/" } },
        { mysql, R"('\'' "\"" `\` '\)", { R"(s '\'')", R"(s "\"")", R"(q `\`)", R"(s! '\)" } },
        { mysql, "--1 #a\rb\n-- c\n--", { ". -", ". -", "n 1", "l #a\rb", "l -- c", "l --" } },
        { mysql, "/* /* */ /*!1*/ /*M!2*/ \\Ninto", { "b /* /* */", "x /*!1*/", "x /*M!2*/", ". \\N", "w into" } },
        { sqlite, R"('\' [a'] `b` $c(') /*!*/ [)", { R"(s '\')", "q [a']", "q `b`", ". $c(')", "b /*!*/", "q! [" } },
    };
    for (const auto &[dialect, sql, expected] : cases)
        EXPECT_EQ(spelledOut(sql, dialect), expected) << sql;
}

TEST(SQLLexer, GivesStatementsWithTheDepthOfTheirTokens)
{
    QList<QList<int>> depths;
    for (const auto &statement : SQLLexer::statements(u"; a (b (';')) /* ; */ c; -- d\n;; e", postgresql))
        std::ranges::transform(statement, std::back_inserter(depths.emplaceBack()), &SQLToken::depth);
    EXPECT_EQ(depths, (QList<QList<int>> { { 0, 0, 1, 1, 2, 1, 0, 0 }, { 0 } }));
}
