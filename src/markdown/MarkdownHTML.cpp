#include "markdown/MarkdownHTML.h"

#include "markdown/MarkdownTree.h"
#include "markdown/RawHTML.h"

QString escapedHTML(const QString &text) { return text.toHtmlEscaped().replace('\'', "&#39;"); }

QString markdownAsHTML(const QString &text)
{
    const MarkdownTree tree(markEndlessHTML(text));
    QList<cmark_node *> rawNodes;
    QStringList rawHTML;
    walkMarkdown(tree.root(), [&](cmark_node *node, bool) {
        switch (cmark_node_get_type(node)) {
        case CMARK_NODE_LIST: cmark_node_set_list_tight(node, false); break;
        case CMARK_NODE_LINK: cmark_node_set_title(node, ""); break;
        case CMARK_NODE_HTML_BLOCK:
        case CMARK_NODE_HTML_INLINE:
            rawNodes.append(node);
            rawHTML.append(literalOf(node));
            break;
        default: break;
        }
    });
    rawHTML = markLonelyTags(rawHTML);
    for (qsizetype index = 0; index < rawNodes.size(); ++index)
        cmark_node_set_literal(rawNodes[index], rawHTML[index].toUtf8());
    return tree.html().replace(plainLessThan, "&lt;").replace("%EF%B7%90", "%3C"); // the same in an address
}

static QString richTextOf(cmark_node *node, bool isEntering)
{
    const auto tag = [isEntering](const char *name) { return QString(isEntering ? "<%1>" : "</%1>").arg(name); };
    switch (cmark_node_get_type(node)) {
    case CMARK_NODE_EMPH: return tag("i");
    case CMARK_NODE_STRONG: return tag("b");
    case CMARK_NODE_CODE: return "<code>" + escapedHTML(literalOf(node)) + "</code>";
    case CMARK_NODE_LINK:
        return isEntering ? "<a href=\"" + escapedHTML(QString::fromUtf8(cmark_node_get_url(node))) + "\">" : "</a>";
    default: return kindOf(node) == "strikethrough" ? tag("s") : escapedHTML(literalOf(node));
    }
}

QString inlineMarkdownAsRichText(const QString &text)
{
    // One line that begins with a letter of no meaning is one paragraph, whatever follows. A rare kind of blank stands
    // in for the line feeds, so that emphasis begins and ends at them as it does at any white space.
    constexpr QChar opener(0xE000);
    constexpr QChar lineFeed(0x205F);
    QString line = text;
    line.replace("\r\n", "\n").replace('\r', '\n').replace('\n', lineFeed);
    const MarkdownTree tree(QString(opener) + lineFeed + line);

    QString richText;
    walkMarkdown(tree.root(), [&](cmark_node *node, bool isEntering) { richText += richTextOf(node, isEntering); });
    return "<p style=\"white-space: pre-wrap\">" + richText.sliced(2).replace(lineFeed, "<br>") + "</p>";
}
