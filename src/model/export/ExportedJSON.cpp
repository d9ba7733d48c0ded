#include "model/export/ExportedJSON.h"

#include "model/CellJSON.h"
#include "platform/Json.h"

#include <map>

namespace {

/// Walks text that is known to be valid JSON. A parser's tree would hold numbers as doubles and lose digits.
class Reformatter {
public:
    explicit Reformatter(std::string_view text) : m_rest(text) { }

    std::string value(int level)
    {
        constexpr int deepestLevel = 256;
        if (level > deepestLevel)
            throw JsonError("The JSON is nested too deeply");
        if (skip('{'))
            return object(level);
        if (skip('['))
            return array(level);
        std::string text;
        if (m_rest.starts_with('"'))
            appendJSONString(text, string());
        else
            text = take(m_rest.find_first_of(",]} \t\r\n"));
        return text;
    }

private:
    std::string object(int level)
    {
        std::map<QString, std::string> members;
        for (; !skip('}'); skip(',')) {
            const std::string name = string();
            skip(':');
            members[fromUtf8(name)] = jsonMemberStart(name, level + 1) + value(level + 1);
        }
        std::string text;
        for (const auto &[name, member] : members)
            text.append(text.empty() ? "{" : ",").append(member);
        return text.empty() ? "{}" : text + jsonLineStart(level) + '}';
    }

    std::string array(int level)
    {
        std::string text;
        for (; !skip(']'); skip(','))
            text.append(text.empty() ? "[" : ",").append(jsonLineStart(level + 1)).append(value(level + 1));
        return text.empty() ? "[]" : text + jsonLineStart(level) + ']';
    }

    /// Without its quotes and escapes.
    std::string string()
    {
        size_t end = 1;
        while (m_rest[end] != '"')
            end += m_rest[end] == '\\' ? 2 : 1;
        const std::string_view quoted = take(end + 1);
        return quoted.find('\\') == quoted.npos ? std::string(quoted.substr(1, end - 1))
                                                : Json::parse(quoted).get<std::string>();
    }

    /// Skips white space, and the mark if it comes next.
    bool skip(char mark)
    {
        take(m_rest.find_first_not_of(" \t\r\n"));
        return m_rest.starts_with(mark) && !take(1).empty();
    }

    std::string_view take(size_t length)
    {
        const std::string_view taken = m_rest.substr(0, length);
        m_rest.remove_prefix(taken.size());
        return taken;
    }

    std::string_view m_rest;
};

}

void appendJSONString(std::string &out, std::string_view text)
{
    constexpr std::string_view escaped = "\"\\/\b\f\n\r\t";
    constexpr std::string_view escapeLetters = "\"\\/bfnrt";
    constexpr std::string_view hexDigits = "0123456789abcdef";
    out += '"';
    for (const char byte : text) {
        if (uchar(byte) >= ' ' && byte != '"' && byte != '\\' && byte != '/')
            out += byte;
        else if (const size_t index = escaped.find(byte); index != escaped.npos)
            out += { '\\', escapeLetters[index] };
        else
            out.append("\\u00") += { hexDigits[byte / 16], hexDigits[byte % 16] };
    }
    out += '"';
}

std::string jsonLineStart(int level) { return '\n' + std::string(2 * level, ' '); }

std::string jsonMemberStart(std::string_view name, int level)
{
    std::string text = jsonLineStart(level);
    appendJSONString(text, name);
    return text + " : ";
}

std::optional<std::string> reformatJSONContainer(std::string_view text, int level)
{
    try {
        return isJSONContainer(text) ? std::optional(Reformatter(text).value(level)) : std::nullopt;
    } catch (const JsonError &) {
        return std::nullopt;
    }
}
