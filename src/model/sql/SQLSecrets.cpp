#include "model/sql/SQLSecrets.h"

#include "platform/text/Redaction.h"

#include <QRegularExpression>

using Tokens = QList<SQLToken>;
using Kind = SQLToken::Kind;

bool namesSecret(QStringView text)
{
    static const QRegularExpression name("(?i)(?<!validate_)passw(?!ord_encryption)|pass(?![a-z])|passphrase|pwd|"
                                         "secret|token|credential|api_?key|identified by|(?<![a-z])pin(?![a-z])|cvv");
    return text.contains(name);
}

/// In MySQL's routines some of those words are variables and texts like any other: SET pass = 'no', note = 'wrong pin'.
/// Not so where a value follows within the text: 'user=me;pass=x'
static bool namesSecret(QStringView text, DatabaseType dialect)
{
    static const QRegularExpression ordinary(R"((?i)(?:\b(?:\w_)?pass|(?<![a-z])(?:pin|cvv))\b(?!\W*[:=]))");
    return namesSecret(text) && (dialect != DatabaseType::mysql || namesSecret(text.toString().remove(ordinary)));
}

namespace {

/// A command for a program may hold anything: "archive_command" too.
bool isSecretName(const SQLToken &token, DatabaseType dialect)
{
    return (token.kind == Kind::word || token.kind == Kind::quotedName)
        && (namesSecret(token.text, dialect) || token.text.endsWith(u"_command", Qt::CaseInsensitive)
            || token.isAnyWord({ u"PROGRAM", u"CONNECTION" }));
}

/// What may give something to a login, a setting, another server or a program.
bool isCommand(const SQLToken &token)
{
    return token.isAnyWord({ u"CREATE", u"ALTER", u"SET", u"GRANT", u"CHANGE", u"START", u"ATTACH", u"PRAGMA", u"COPY",
                             u"DO", u"PREPARE", u"EXECUTE", u"CLONE" });
}

/// In a procedure it may stand behind "BEGIN" or "IF … THEN", and a query reaches other servers from its midst.
Tokens::const_iterator commandIn(const Tokens &statement)
{
    bool isFirst = true;
    return std::ranges::find_if(statement, [&isFirst](const SQLToken &token) {
        const bool mayBegin
            = std::exchange(isFirst, token.isAnyWord({ u"BEGIN", u"ATOMIC", u"THEN", u"ELSE", u"LOOP" }));
        return (mayBegin && isCommand(token))
            || (token.kind == Kind::word && token.text.startsWith(u"dblink", Qt::CaseInsensitive));
    });
}

/// There such names are those of columns: CHECK (token_type = 'bearer'), ADD token "TokenType".
bool hasColumns(Tokens::const_iterator begin, Tokens::const_iterator end)
{
    return std::any_of(begin, end, [](const SQLToken &token) {
        return token.isAnyWord({ u"TABLE", u"VIEW", u"INDEX", u"TRIGGER", u"POLICY", u"SELECT" });
    });
}

/// Puts the mask in place of tokens, which point into the text.
class Masking {
public:
    Masking(const QString &sql, const QString &mask) : m_sql(sql), m_mask(mask) { }

    void hide(const SQLToken &first, const SQLToken &last)
    {
        const QStringView hidden(first.text.begin(), last.text.end());
        if (hidden == u"''" || hidden == u"\"\"")
            return;
        m_shown += QStringView(m_sql.begin() + m_end, first.text.begin());
        m_shown += m_mask;
        m_end = last.text.end() - m_sql.begin();
    }
    QString result() const { return m_shown + m_sql.sliced(m_end); }

private:
    const QString &m_sql;
    const QString &m_mask;
    QString m_shown;
    qsizetype m_end = 0;
};

void hideSecrets(Masking &masking, QStringView sql, DatabaseType dialect);

/// As in 'host=h password=x', 'postgres://me:x@h' and the 'ALTER ROLE me PASSWORD ''x''' that a procedure runs.
bool givesSecret(const QString &string)
{
    static const QRegularExpression given(R"re((?i)(passw\w*|pwd|identified\b.*\bby)\s*(=|\(?['"\\]+[^\s'"\\]))re");
    return string.contains(given) || maskURLCredentials(string) != string;
}

/// Of PostgreSQL's $tag$…$tag$.
QStringView bodyOf(const SQLToken &string)
{
    const qsizetype tagSize = string.text.indexOf(u'$', 1) + 1;
    return string.text.sliced(tagSize).chopped(string.isTerminated ? tagSize : 0);
}

/// A password stands in quotes right behind its name, or within a text that names a server or is run.
void hideStrings(Masking &masking, Tokens::const_iterator token, Tokens::const_iterator end, DatabaseType dialect)
{
    if (token == end)
        return;
    const bool isPragma = token->isWord(u"PRAGMA"), takesKey = isPragma || token->isWord(u"ATTACH");
    const bool isOfColumns = hasColumns(token, end);
    bool isIdentified = false;
    SQLToken name;
    const auto isSecret = [&] {
        return isSecretName(name, dialect) || (takesKey && name.text.endsWith(u"KEY", Qt::CaseInsensitive))
            || (isIdentified && name.isAnyWord({ u"BY", u"AS", u"USING", u"REPLACE" }));
    };
    for (; token != end; ++token) {
        isIdentified |= token->isWord(u"IDENTIFIED");
        const bool isString = token->kind == Kind::string, isQuotedName = token->kind == Kind::quotedName;
        // CREATE ROLE me PASSWORD "x" is refused, but the password may be the right one.
        const bool mayBeMeantAsString = isPragma || (isQuotedName && !isOfColumns && token->depth == name.depth);
        if (token->kind == Kind::symbol) {
            if (!token->isSymbol('(') && !token->isSymbol('&') && (isOfColumns || !token->isSymbol('=')))
                name = {};
        } else if ((isString || mayBeMeantAsString) && isSecret()) {
            masking.hide(*token, *token);
        } else if (isString || isQuotedName) {
            name = isQuotedName ? *token : SQLToken(); // OPTIONS ("password" 'x')
            if (token->text.startsWith(u'$'))
                hideSecrets(masking, bodyOf(*token), dialect);
            else if (givesSecret(token->text.toString()))
                masking.hide(*token, *token);
        } else if (!token->isAnyWord({ u"U", u"X" })) { // of U&'…' and X'…'
            name = *token;
        }
    }
}

/// A setting needs no quotes: SET app.secret TO abc, SET PASSWORD FOR 'me'@'here' = 'abc'. MySQL sets several at once.
void hideSettings(Masking &masking, Tokens::const_iterator token, Tokens::const_iterator end, DatabaseType dialect)
{
    const auto leadsToValue = [](const SQLToken &token) { return token.isSymbol('=') || token.isWord(u"TO"); };
    if (std::none_of(token, end, leadsToValue)) // "SET PASSWORD 'x'" is refused, but the password may be the right one
        return hideStrings(masking, token, end, dialect);
    auto value = end;
    bool isSecret = false, isUserVariable = false;
    // To MySQL a bare word is a column or a variable: SET NEW.password = SHA2(NEW.password, 256)
    const auto mayHold
        = [dialect](const SQLToken &token) { return dialect != DatabaseType::mysql || token.kind == Kind::string; };
    const auto hideValue = [&](Tokens::const_iterator valueEnd) {
        if (isSecret && value != end && std::any_of(value, valueEnd, mayHold))
            masking.hide(*value, *std::prev(valueEnd));
    };
    for (; token != end; ++token) {
        if (dialect == DatabaseType::mysql && token->isSymbol(',') && token->depth == 0) {
            hideValue(token);
            value = end;
            isSecret = false;
        } else if (value == end && leadsToValue(*token)) {
            value = std::next(token);
        } else {
            isSecret |= value == end ? isSecretName(*token, dialect) || (isUserVariable && namesSecret(token->text))
                                     : token->kind == Kind::string && namesSecret(token->text, dialect);
        }
        isUserVariable = token->isSymbol('@'); // no routine's own: SET @pass = 'x'
    }
    hideValue(end);
}

/// With what MySQL runs of its comments.
Tokens allThatRuns(const Tokens &statement)
{
    Tokens tokens;
    for (const SQLToken &token : statement) {
        if (token.kind != Kind::executableComment) {
            tokens.append(token);
            continue;
        }
        SQLLexer content = SQLLexer::insideComment(token);
        while (const auto inner = content.next()) {
            if (!inner->isComment())
                tokens.append(*inner);
        }
    }
    return tokens;
}

void hideSecrets(Masking &masking, QStringView sql, DatabaseType dialect)
{
    for (const Tokens &written : SQLLexer::statements(sql, dialect)) {
        const Tokens statement = allThatRuns(written);
        const auto command = commandIn(statement);
        if (command == statement.end())
            continue;
        const auto settings
            = command->isWord(u"SET") || (command->isWord(u"ALTER") && !hasColumns(command, statement.end()))
            ? std::find_if(command, statement.end(),
                           [](const SQLToken &token) { return token.depth == 0 && token.isWord(u"SET"); })
            : statement.end();
        hideStrings(masking, command, settings, dialect);
        hideSettings(masking, settings, statement.end(), dialect);
    }
}

}

QString withoutSecrets(const QString &sql, DatabaseType dialect, const QString &mask)
{
    Masking masking(sql, mask);
    hideSecrets(masking, sql, dialect);
    return masking.result();
}

/// INSERT INTO staff VALUES ('eve', …): which of them is the password, only the server knows.
static bool givesUnnamedValues(const Tokens &statement)
{
    const auto begin = std::ranges::find_if(
        statement, [](const SQLToken &token) { return token.isAnyWord({ u"INSERT", u"REPLACE" }); });
    const auto values = std::find_if(begin, statement.end(), [](const SQLToken &token) {
        return token.depth == 0 && token.isAnyWord({ u"VALUES", u"VALUE", u"SELECT" });
    });
    return values != statement.end() && !std::prev(values)->isSymbol(')');
}

bool mayHoldSecret(const QString &query, const Tokens &tokens, DatabaseType dialect)
{
    static const QRegularExpression hashing("(?i)crypt|hmac|digest|md5|^sha|^auth$");
    static const QRegularExpression misspelt("(?i)pas+o?w"); // and so it is asked about
    const auto takesPassword = [](const SQLToken &token, const SQLToken &next) {
        return (next.isSymbol('(') && token.text.contains(hashing))
            || (token.isAnyWord({ u"CREATE", u"ALTER" }) && next.isAnyWord({ u"USER", u"ROLE" }));
    };
    return namesSecret(query) || query.contains(misspelt) || maskSecrets(query) != query
        || std::ranges::adjacent_find(tokens, takesPassword) != tokens.end()
        || std::ranges::any_of(SQLLexer::statements(query, dialect), givesUnnamedValues);
}

QString withoutExcerpts(QString message)
{
    // MySQL puts the text in quotes as it is, whose own quotes tell no longer where it ends. PostgreSQL keeps them too:
    // near ""abc"".
    static const QRegularExpression quotation(
        R"re((?s)'.*|(?<=near |after |connection option |: )(?:"".+"|"[^"]*"))re");
    static const QRegularExpression excerpt(R"(\nLINE \d+:[^\n]*(?:\n *\^)?|(?s)\n(?:QUERY|CONTEXT):.*)");
    return message.remove(excerpt).replace(quotation, "'***'");
}
