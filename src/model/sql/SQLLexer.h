#pragma once

#include "model/DatabaseType.h"

#include <QList>
#include <QStringView>
#include <algorithm>
#include <optional>

/// A piece of SQL text. It points into that text, which must outlive it.
struct SQLToken {
    enum class Kind {
        /// A keyword or a bare name.
        word,
        number,
        /// With its quotes; PostgreSQL's E'…' and $tag$…$tag$ and MySQL's "…" too.
        string,
        quotedName,
        /// Without the line break that ends it.
        lineComment,
        blockComment,
        /// /*! … */ and /*M! … */, whose content MySQL runs.
        executableComment,
        /// Anything else; operators come one character at a time.
        symbol,
    };

    Kind kind = Kind::symbol;
    QStringView text;
    qsizetype position = 0;
    /// How many parentheses are open around it. A parenthesis itself lies outside the pair that it belongs to; from a
    /// ")" without a partner on, the depth is negative.
    int depth = 0;
    /// False for quotes and block comments that the text ends in.
    bool isTerminated = true;

    qsizetype end() const { return position + text.size(); }
    /// What the server skips, so not an executable comment.
    bool isComment() const { return kind == Kind::lineComment || kind == Kind::blockComment; }
    bool isSymbol(char16_t symbol) const { return kind == Kind::symbol && text.startsWith(QChar(symbol)); }
    /// In any letter case.
    bool isWord(QStringView word) const
    {
        return kind == Kind::word && text.size() == word.size() && text.compare(word, Qt::CaseInsensitive) == 0;
    }
    bool isAnyWord(std::initializer_list<QStringView> words) const
    {
        return std::ranges::any_of(words, [this](QStringView word) { return isWord(word); });
    }
};

/// Reads text as the given server does with its default settings, so that what is a string or a comment here is one
/// there. It never fails, and skips nothing but white space.
class SQLLexer {
public:
    SQLLexer(QStringView sql, DatabaseType dialect) : m_sql(sql), m_dialect(dialect) { }

    /// Reads what the server runs of an executable comment. The marks of further ones in it are symbols, since all end
    /// together.
    static SQLLexer insideComment(const SQLToken &executableComment);

    /// Nothing at the end of the text.
    std::optional<SQLToken> next();
    /// The tokens up to the next semicolon, without comments. Empty at the end of the text only.
    QList<SQLToken> nextStatement();

    static QList<SQLToken> tokenize(QStringView sql, DatabaseType dialect);
    /// The tokens between the semicolons, without comments. No statement is empty.
    static QList<QList<SQLToken>> statements(QStringView sql, DatabaseType dialect);
    /// What tells the kind of a statement, also inside an executable comment. An empty token for a text without a word.
    static SQLToken firstWord(QStringView sql, DatabaseType dialect);

private:
    /// 0 beyond the end.
    char16_t peek(qsizetype ahead = 0) const;
    void skipWhile(bool (*belongs)(char16_t));
    /// Moves behind the next `closing`, or to the end when there is none.
    bool skipPast(QStringView closing);

    bool startsLineComment() const;
    QStringView dollarTag() const;

    // Each moves behind what it is named after; those that give a bool tell whether it was terminated.
    void readToken(SQLToken &token);
    void readLineComment();
    bool readBlockComment();
    bool readQuoted(bool hasBackslashEscapes);
    bool readEscapeString();
    void readNumber();
    void readSymbol();

    QStringView m_sql;
    DatabaseType m_dialect;
    bool m_isInsideComment = false;
    qsizetype m_position = 0;
    int m_depth = 0;
};
