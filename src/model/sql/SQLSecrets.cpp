#include "model/sql/SQLSecrets.h"

#include "model/sql/SQLLexer.h"

#include <QRegularExpression>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

bool namesSecret(QStringView text)
{
    static const QRegularExpression name("(?i)passw|passphrase|pwd|secret|token|credential|api_?key|identified by");
    return text.contains(name);
}

namespace {

/// A command for a program may hold anything: "archive_command" too.
bool isSecretName(const SQLToken &token)
{
    return (token.kind == Kind::word || token.kind == Kind::quotedName)
        && (namesSecret(token.text) || token.text.endsWith(u"_command", Qt::CaseInsensitive)
            || token.isAnyWord({ u"KEY", u"REKEY", u"HEXKEY", u"PROGRAM", u"CONNECTION" }));
}

/// Puts the mask in place of tokens.
class Masking {
public:
    Masking(const QString &sql, const QString &mask) : m_sql(sql), m_mask(mask) { }

    void hide(const SQLToken &first, const SQLToken &last)
    {
        m_shown += QStringView(m_sql).sliced(m_end, first.position - m_end);
        m_shown += m_mask;
        m_end = last.end();
    }
    QString result() const { return m_shown + m_sql.sliced(m_end); }

private:
    const QString &m_sql;
    const QString &m_mask;
    QString m_shown;
    qsizetype m_end = 0;
};

/// A password stands in quotes behind its name.
void hideStrings(Masking &masking, Tokens::const_iterator token, Tokens::const_iterator end)
{
    bool isIdentified = false;
    SQLToken word;
    for (; token != end; ++token) {
        isIdentified |= token->isWord(u"IDENTIFIED");
        if (token->kind == Kind::word)
            word = *token;
        else if (token->kind != Kind::string && token->kind != Kind::quotedName)
            continue;
        else if (isSecretName(word) || (isIdentified && word.isAnyWord({ u"BY", u"AS", u"USING", u"REPLACE" })))
            masking.hide(*token, *token);
        else
            word = {};
    }
}

/// A setting needs no quotes: SET app.secret TO abc, SET PASSWORD FOR 'me'@'here' = 'abc'. MySQL sets several at once.
void hideSettings(Masking &masking, Tokens::const_iterator token, Tokens::const_iterator end, DatabaseType dialect)
{
    auto value = end;
    bool isSecret = false;
    for (; token != end; ++token) {
        if (dialect == DatabaseType::mysql && token->isSymbol(',') && token->depth == 0) {
            if (isSecret && value != end)
                masking.hide(*value, *std::prev(token));
            value = end;
            isSecret = false;
        } else if (value == end && (token->isSymbol('=') || token->isWord(u"TO"))) {
            value = std::next(token);
        } else {
            isSecret |= value == end ? isSecretName(*token) : token->kind == Kind::string && namesSecret(token->text);
        }
    }
    if (isSecret && value != end)
        masking.hide(*value, *std::prev(end));
}

}

QString withoutSecrets(const QString &sql, DatabaseType dialect, const QString &mask)
{
    Masking masking(sql, mask);
    for (const Tokens &statement : SQLLexer::statements(sql, dialect)) {
        const SQLToken &command = statement.first();
        if (!command.isAnyWord(
                { u"CREATE", u"ALTER", u"SET", u"GRANT", u"CHANGE", u"START", u"ATTACH", u"PRAGMA", u"COPY" }))
            continue;
        const auto settings = command.isAnyWord({ u"SET", u"ALTER" })
            ? std::ranges::find_if(statement,
                                   [](const SQLToken &token) { return token.depth == 0 && token.isWord(u"SET"); })
            : statement.end();
        hideStrings(masking, statement.begin(), settings);
        hideSettings(masking, settings, statement.end(), dialect);
    }
    return masking.result();
}

QString withoutExcerpts(QString message)
{
    // MySQL puts the text in quotes as it is, whose own quotes tell no longer where it ends.
    static const QRegularExpression quotation(R"re((?s)'.*|(?<=near |: )"[^"]*")re");
    static const QRegularExpression line(R"(\nLINE \d+:[^\n]*(?:\n *\^)?)");
    return message.remove(line).replace(quotation, "'***'");
}
