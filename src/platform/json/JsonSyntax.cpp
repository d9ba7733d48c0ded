#include "platform/json/JsonSyntax.h"

#include "platform/json/Json.h"

#include <QRegularExpression>
#include <algorithm>
#include <map>
#include <utility>

using Kind = JsonSyntax::Kind;

namespace {

constexpr QStringView escapeLetters = u"\"\\/bfnrt";
constexpr QStringView escapedCharacters = u"\"\\/\b\f\n\r\t";

bool isHexDigit(QChar character) { return QStringView(u"0123456789abcdefABCDEF").contains(character); }

/// Throws JsonError for what JSON does not allow between quotes.
QString unescaped(QStringView token)
{
    const QStringView content = token.sliced(1).chopped(1);
    QString text;
    for (qsizetype index = 0; index < content.size(); ++index) {
        if (content[index].unicode() < ' ')
            throw JsonError("Unexpected line break or control character in a string");
        if (content[index] != '\\') {
            text += content[index];
            continue;
        }
        const QChar letter = content[++index];
        const QStringView digits = content.mid(index + 1, 4);
        if (const qsizetype known = escapeLetters.indexOf(letter); known >= 0) {
            text += escapedCharacters[known];
        } else if (letter == 'u' && digits.size() == 4 && std::ranges::all_of(digits, isHexDigit)) {
            text += QChar(digits.toUShort(nullptr, 16));
            index += digits.size();
        } else {
            throw JsonError(QString(R"(Unexpected "\%1" in a string)").arg(letter));
        }
    }
    return text;
}

bool isJsonSpace(QChar character)
{
    return character == ' ' || character == '\t' || character == '\n' || character == '\r';
}

/// More than a number or a keyword holds, so that an error quotes a whole word.
bool isBareCharacter(QChar character)
{
    return character.isLetterOrNumber() || character.isMark() || character.isSurrogate()
        || QStringView(u"_$+-.").contains(character);
}

class Reader {
public:
    explicit Reader(QStringView text) : m_rest(text) { }

    JsonSyntax readDocument()
    {
        JsonSyntax value = readValue(nextToken(), 0);
        if (const QStringView rest = nextToken(); !rest.isEmpty())
            refuse(rest);
        return value;
    }

private:
    [[noreturn]] static void refuse(QStringView token)
    {
        if (token.isEmpty())
            throw JsonError("Unexpected end of input");
        throw JsonError(QString(token.startsWith('"') ? "Unexpected %1" : R"(Unexpected "%1")").arg(token));
    }

    /// Empty at the end.
    QStringView nextToken()
    {
        take(lengthOfRun(isJsonSpace));
        if (m_rest.startsWith('"'))
            return takeString();
        return take(std::max<qsizetype>(lengthOfRun(isBareCharacter), !m_rest.isEmpty()));
    }

    QStringView takeString()
    {
        bool isPlain = true;
        for (qsizetype index = 1; index < m_rest.size(); ++index) {
            const char16_t character = m_rest[index].unicode();
            if (character == '"') {
                if (!isPlain)
                    unescaped(m_rest.first(index + 1));
                return take(index + 1);
            }
            isPlain &= character >= ' ' && character != '\\';
            index += character == '\\';
        }
        throw JsonError("Unterminated string");
    }

    qsizetype lengthOfRun(bool (*belongs)(QChar)) const
    {
        return std::ranges::find_if_not(m_rest, belongs) - m_rest.begin();
    }

    QStringView take(qsizetype length) { return std::exchange(m_rest, m_rest.sliced(length)).first(length); }

    JsonSyntax readValue(QStringView token, int depth)
    {
        static const QRegularExpression number(R"(\A-?(0|[1-9][0-9]*)(\.[0-9]+)?([eE][+-]?[0-9]+)?\z)");
        if (token == u"{")
            return readChildren(Kind::object, u"}", depth);
        if (token == u"[")
            return readChildren(Kind::array, u"]", depth);
        if (token.startsWith('"'))
            return { Kind::string, token };
        if (token == u"true" || token == u"false")
            return { Kind::boolean, token };
        if (token == u"null")
            return { Kind::null, token };
        if (!number.match(token.toString()).hasMatch())
            refuse(token);
        return { Kind::number, token };
    }

    JsonSyntax readChildren(Kind kind, QStringView closer, int depth)
    {
        constexpr int deepestNesting = 256; // beyond what a server stores, and within what the stack holds
        if (depth == deepestNesting)
            throw JsonError("The JSON is nested too deeply");
        JsonSyntax parent { kind };
        for (QStringView token = nextToken(); token != closer; token = nextToken()) {
            if (!parent.children.empty())
                token = tokenAfter(token, u",");
            parent.children.push_back(kind == Kind::object ? readMember(token, depth + 1)
                                                           : readValue(token, depth + 1));
        }
        return parent;
    }

    JsonSyntax readMember(QStringView keyToken, int depth)
    {
        if (!keyToken.startsWith('"'))
            refuse(keyToken);
        JsonSyntax member = readValue(tokenAfter(nextToken(), u":"), depth);
        member.keyToken = keyToken;
        return member;
    }

    QStringView tokenAfter(QStringView token, QStringView separator)
    {
        if (token != separator)
            refuse(token);
        return nextToken();
    }

    QStringView m_rest;
};

/// Without a level everything goes on one line.
void write(const JsonSyntax &value, std::optional<int> level, QString &text)
{
    if (value.kind != Kind::array && !value.isObject()) {
        text += value.token;
        return;
    }
    const auto breakLine = [&text](std::optional<int> indentation) {
        if (indentation)
            text += '\n' + QString(2 * *indentation, ' ');
    };
    const auto innerLevel = level ? std::optional(*level + 1) : std::nullopt;
    text += value.isObject() ? '{' : '[';
    for (const JsonSyntax &child : value.children) {
        breakLine(innerLevel);
        if (value.isObject())
            text.append(child.keyToken).append(level ? " : " : ":");
        write(child, innerLevel, text);
        if (&child != &value.children.back())
            text += ',';
        else
            breakLine(level);
    }
    text += value.isObject() ? '}' : ']';
}

}

JsonSyntax JsonSyntax::parse(QStringView text) { return Reader(text).readDocument(); }

std::optional<JsonSyntax> JsonSyntax::tryParse(QStringView text)
{
    try {
        return parse(text);
    } catch (const JsonError &) {
        return std::nullopt;
    }
}

QString JsonSyntax::key() const { return keyToken.isEmpty() ? QString() : unescaped(keyToken); }

QString JsonSyntax::string() const { return unescaped(token); }

const JsonSyntax *JsonSyntax::member(QStringView name) const
{
    const auto found = std::ranges::find_if(children, [name](const JsonSyntax &child) { return child.key() == name; });
    return found == children.end() ? nullptr : &*found;
}

const JsonSyntax *JsonSyntax::member(QStringView name, Kind wanted) const
{
    const JsonSyntax *found = member(name);
    return found && found->kind == wanted ? found : nullptr;
}

void JsonSyntax::sortMembers()
{
    std::multimap<QString, JsonSyntax> sorted;
    for (JsonSyntax &child : children)
        sorted.emplace(child.key(), std::move(child));
    children.clear();
    for (auto &[key, child] : sorted)
        children.push_back(std::move(child));
}

QString JsonSyntax::compactText() const
{
    QString text;
    write(*this, std::nullopt, text);
    return text;
}

QString JsonSyntax::indentedText() const
{
    QString text;
    write(*this, 0, text);
    return text;
}

QString jsonStringLiteral(const QString &text) { return QString::fromUtf8(jsonBytes(Json(text))); }
