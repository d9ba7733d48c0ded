#include "ai/chat/answer/AnswerBlocks.h"

#include "markdown/MarkdownTree.h"
#include "markdown/OpenableLink.h"

#include <QRegularExpression>

namespace {

using Kind = AnswerBlock::Kind;
using Face = StyledRun::Face;

/// Deeper quotes and lists would have no room left, and are shown as their text.
constexpr int deepestNesting = 8;

/// The innermost style wins; an image gives its description.
StyledText styledText(cmark_node *container)
{
    StyledText runs;
    QList<StyledRun> styles { StyledRun() };
    walkMarkdown(container, [&](cmark_node *node, bool isEntering) {
        if (!isEntering)
            return styles.removeLast();
        StyledRun run = styles.last();
        switch (cmark_node_get_type(node)) {
        case CMARK_NODE_CODE:
        case CMARK_NODE_CODE_BLOCK: run.face = Face::code; [[fallthrough]];
        case CMARK_NODE_TEXT:
        case CMARK_NODE_THEMATIC_BREAK:
        case CMARK_NODE_HTML_BLOCK:
        case CMARK_NODE_HTML_INLINE: run.text = literalOf(node); return runs.append(run);
        case CMARK_NODE_SOFTBREAK: run.text = " "; return runs.append(run);
        case CMARK_NODE_LINEBREAK: run.text = "\n"; return runs.append(run);
        case CMARK_NODE_STRONG: run.face = Face::strong; break;
        case CMARK_NODE_EMPH: run.face = Face::emphasis; break;
        case CMARK_NODE_LINK: run.link = openableLink(QString::fromUtf8(cmark_node_get_url(node))); break;
        default: run.isStruck |= kindOf(node) == "strikethrough";
        }
        styles << run;
    });
    return runs;
}

StyledText literalText(cmark_node *node)
{
    static const QRegularExpression breaksAtEnds(R"(^\v+|(?<!\v)\v+$)");
    return { StyledRun { literalOf(node).remove(breaksAtEnds) } };
}

std::vector<AnswerBlock> blocksIn(cmark_node *parent, int depth);

AnswerBlock listOf(cmark_node *node, int depth)
{
    AnswerBlock list { .kind = Kind::list, .children = blocksIn(node, depth) };
    const bool isNumbered = cmark_node_get_list_type(node) == CMARK_ORDERED_LIST;
    int number = cmark_node_get_list_start(node);
    for (AnswerBlock &item : list.children)
        item.label = isNumbered ? QString::number(number++) + '.' : "·";
    return list;
}

AnswerBlock blockOf(cmark_node *node, int depth)
{
    const bool mayNest = depth < deepestNesting;
    switch (cmark_node_get_type(node)) {
    case CMARK_NODE_HEADING: return { Kind::heading, styledText(node), {}, cmark_node_get_heading_level(node) };
    case CMARK_NODE_HTML_BLOCK: return { Kind::rawHTML, literalText(node) };
    case CMARK_NODE_CODE_BLOCK:
        return { Kind::code, literalText(node), QString::fromUtf8(cmark_node_get_fence_info(node)) };
    case CMARK_NODE_THEMATIC_BREAK: return { Kind::rule };
    case CMARK_NODE_ITEM: return { .kind = Kind::item, .children = blocksIn(node, depth + 1) };
    case CMARK_NODE_LIST:
        if (mayNest)
            return listOf(node, depth);
        break;
    case CMARK_NODE_BLOCK_QUOTE:
        if (mayNest)
            return { .kind = Kind::quote, .children = blocksIn(node, depth + 1) };
        break;
    default:
        if (const auto kind = kindOf(node); kind == "table" || kind == "table_header" || kind == "table_row")
            return { .kind = kind == "table" ? Kind::table : Kind::tableRow, .children = blocksIn(node, depth) };
    }
    return { Kind::paragraph, styledText(node) };
}

std::vector<AnswerBlock> blocksIn(cmark_node *parent, int depth)
{
    std::vector<AnswerBlock> blocks;
    for (cmark_node *node = cmark_node_first_child(parent); node; node = cmark_node_next(node))
        blocks.push_back(blockOf(node, depth));
    return blocks;
}

}

std::vector<AnswerBlock> parseAnswer(const QString &markdown)
{
    return blocksIn(MarkdownTree(markdown, CMARK_OPT_SMART).root(), 0);
}

QStringList codeIn(const std::vector<AnswerBlock> &blocks)
{
    QStringList codes;
    for (const AnswerBlock &block : blocks) {
        if (block.kind == Kind::code)
            codes << block.text.first().text;
        codes << codeIn(block.children);
    }
    return codes;
}
