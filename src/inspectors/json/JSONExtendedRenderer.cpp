#include "inspectors/json/JSONExtendedRenderer.h"

#include "inspectors/json/ShellLiterals.h"
#include "platform/json/JsonSyntax.h"

namespace {

using Kind = JSONToken::Kind;

void write(const JsonSyntax &value, int level, JSONRenderedDocument &document);

void startLine(int level, JSONRenderedDocument &document)
{
    document.text += '\n';
    document.text.resize(document.text.size() + 2 * level, ' ');
}

void writeContainer(const JsonSyntax &container, int level, JSONRenderedDocument &document)
{
    document.append(container.isObject() ? u"{" : u"[", Kind::punctuation);
    for (const JsonSyntax &child : container.children) {
        startLine(level + 1, document);
        if (container.isObject()) {
            document.append(child.keyToken, Kind::key);
            document.append(u": ", Kind::punctuation);
        }
        write(child, level + 1, document);
        if (&child != &container.children.back())
            document.append(u",", Kind::punctuation);
        else
            startLine(level, document);
    }
    document.append(container.isObject() ? u"}" : u"]", Kind::punctuation);
}

void write(const JsonSyntax &value, int level, JSONRenderedDocument &document)
{
    // A date that no literal can say stays whole: its count of milliseconds is not a number of the document.
    if (const auto literal = value.keyToken == uR"("$date")" ? std::nullopt : shellLiteral(value)) {
        document.append(literal->text, literal->isNumber ? Kind::number : Kind::shellLiteral);
        document.didRewriteExtendedJSON = true;
        return;
    }
    switch (value.kind) {
    case JsonSyntax::Kind::null:
    case JsonSyntax::Kind::boolean: return document.append(value.token, Kind::keyword);
    case JsonSyntax::Kind::number: return document.append(value.token, Kind::number);
    case JsonSyntax::Kind::string: return document.append(value.token, Kind::string);
    case JsonSyntax::Kind::array:
    case JsonSyntax::Kind::object: return writeContainer(value, level, document);
    }
}

}

JSONRenderedDocument JSONExtendedRenderer::render(const QString &text)
{
    const auto root = JsonSyntax::tryParse(text);
    if (!root)
        return { text };
    JSONRenderedDocument document;
    write(*root, 0, document);
    return document;
}
