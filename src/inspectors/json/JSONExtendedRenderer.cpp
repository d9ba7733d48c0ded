#include "inspectors/json/JSONExtendedRenderer.h"

#include "inspectors/json/ShellLiterals.h"
#include "platform/json/JsonSyntax.h"

namespace {

using Kind = JSONToken::Kind;

struct Writer {
    void write(const JsonSyntax &value, int level);
    void writeContainer(const JsonSyntax &container, int level);
    void startLine(int level);

    bool isExtended;
    JSONRenderedDocument document {};
};

void Writer::startLine(int level)
{
    document.text += '\n';
    document.text.resize(document.text.size() + 2 * level, ' ');
}

void Writer::writeContainer(const JsonSyntax &container, int level)
{
    document.append(container.isObject() ? u"{" : u"[", Kind::punctuation);
    for (const JsonSyntax &child : container.children) {
        startLine(level + 1);
        if (container.isObject()) {
            document.append(child.keyToken, Kind::key);
            document.append(u": ", Kind::punctuation);
        }
        write(child, level + 1);
        if (&child != &container.children.back())
            document.append(u",", Kind::punctuation);
        else
            startLine(level);
    }
    document.append(container.isObject() ? u"}" : u"]", Kind::punctuation);
}

void Writer::write(const JsonSyntax &value, int level)
{
    // A date that no literal can say stays whole: its count of milliseconds is not a number of the document.
    const bool mayBeLiteral = isExtended && value.keyToken != uR"("$date")";
    if (const auto literal = mayBeLiteral ? shellLiteral(value) : std::nullopt)
        return document.append(literal->text, literal->isNumber ? Kind::number : Kind::shellLiteral);
    switch (value.kind) {
    case JsonSyntax::Kind::null:
    case JsonSyntax::Kind::boolean: return document.append(value.token, Kind::keyword);
    case JsonSyntax::Kind::number: return document.append(value.token, Kind::number);
    case JsonSyntax::Kind::string: return document.append(value.token, Kind::string);
    case JsonSyntax::Kind::array:
    case JsonSyntax::Kind::object: return writeContainer(value, level);
    }
}

}

JSONRenderedDocument JSONExtendedRenderer::render(const QString &text, bool isExtended)
{
    const auto root = JsonSyntax::tryParse(text);
    if (!root)
        return { text };
    Writer writer { isExtended };
    writer.write(*root, 0);
    return std::move(writer.document);
}
