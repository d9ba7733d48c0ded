#include "model/export/ExportedJSON.h"

#include "model/result/CellJSON.h"
#include "platform/json/JsonSyntax.h"

#include <map>
#include <utility>

namespace {

void appendValue(std::string &out, const JsonSyntax &value, int level);

void appendObject(std::string &out, const JsonSyntax &object, int level)
{
    std::map<QString, const JsonSyntax *> lastOfEachName;
    for (const JsonSyntax &member : object.children)
        lastOfEachName[member.key()] = &member;
    char opener = '{';
    for (const auto &[name, member] : lastOfEachName) {
        out += std::exchange(opener, ',') + jsonMemberStart(name.toStdString(), level + 1);
        appendValue(out, *member, level + 1);
    }
    out += object.children.empty() ? "{}" : jsonLineStart(level) + '}';
}

void appendArray(std::string &out, const JsonSyntax &array, int level)
{
    char opener = '[';
    for (const JsonSyntax &element : array.children) {
        out += std::exchange(opener, ',') + jsonLineStart(level + 1);
        appendValue(out, element, level + 1);
    }
    out += array.children.empty() ? "[]" : jsonLineStart(level) + ']';
}

void appendValue(std::string &out, const JsonSyntax &value, int level)
{
    switch (value.kind) {
    case JsonSyntax::Kind::object: return appendObject(out, value, level);
    case JsonSyntax::Kind::array: return appendArray(out, value, level);
    case JsonSyntax::Kind::string: return appendJSONString(out, value.string().toStdString());
    default: out += value.token.toLatin1().toStdString();
    }
}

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
    // Stricter than JsonSyntax: it also refuses half a surrogate pair, which UTF-8 cannot hold.
    if (!isJSONContainer(text))
        return std::nullopt;
    const QString decoded = fromUtf8(text);
    const auto root = JsonSyntax::tryParse(decoded);
    if (!root)
        return std::nullopt;
    std::string out;
    appendValue(out, *root, level);
    return out;
}
