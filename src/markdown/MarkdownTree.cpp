#include "markdown/MarkdownTree.h"

#include <QHash>
#include <QRegularExpression>
#include <cmark-gfm-extension_api.h>
#include <mutex>

/// A few kilobytes could make gigabytes of nodes, since the library sets no limits.
static bool growsTooLarge(const QString &text)
{
    // Short rows are filled up to the width of their table.
    static const QRegularExpression ruleOfTable(R"((?:\|[^\S\n]*+:?-++:?[^\S\n]*+){1,100})");
    qsizetype widest = 0;
    for (const auto &rule : ruleOfTable.globalMatch(text))
        widest = std::max(widest, rule.capturedView().count('|'));
    const qsizetype lineCount = text.count('\n') + text.count('\r');
    if (widest == 100 || widest * lineCount > 500'000)
        return true;

    if (!text.contains("]:"))
        return false;
    // Each link holds a copy of its definition, which ends with its paragraph at the latest.
    static const QRegularExpression blankLine(R"(\n[ \t\r]*+\n)");
    qsizetype definitionLength = 0;
    for (const QString &paragraph : text.split(blankLine))
        definitionLength += paragraph.contains("]:") ? paragraph.size() : 0;
    static const QRegularExpression label(R"(\[((?:[^\[\]\\]++|\\[\s\S]){1,999})\])");
    QHash<QString, qsizetype> uses;
    qsizetype mostUses = 0;
    for (const auto &match : label.globalMatch(text))
        mostUses = std::max(mostUses, ++uses[match.captured(1).simplified().toCaseFolded().toUpper()]);
    return mostUses * definitionLength > 20'000'000;
}

static cmark_parser *makeParser(int options)
{
    static std::once_flag registered;
    std::call_once(registered, cmark_gfm_core_extensions_ensure_registered);
    cmark_parser *parser = cmark_parser_new(options);
    for (const char *name : { "table", "strikethrough", "tasklist" })
        cmark_parser_attach_syntax_extension(parser, cmark_find_syntax_extension(name));
    return parser;
}

static cmark_node *parse(cmark_parser *parser, const QByteArray &text)
{
    // While it parses, the library keeps the characters of the extensions in tables that all parsers share.
    static std::mutex mutex;
    const std::lock_guard alone(mutex);
    cmark_parser_feed(parser, text.constData(), size_t(text.size()));
    return cmark_parser_finish(parser);
}

static cmark_node *paragraphOf(const QByteArray &text)
{
    cmark_node *root = cmark_node_new(CMARK_NODE_DOCUMENT);
    cmark_node *paragraph = cmark_node_new(CMARK_NODE_PARAGRAPH);
    cmark_node *run = cmark_node_new(CMARK_NODE_TEXT);
    cmark_node_set_literal(run, text);
    cmark_node_append_child(paragraph, run);
    cmark_node_append_child(root, paragraph);
    return root;
}

MarkdownTree::MarkdownTree(const QString &text, int options)
    : m_parser(makeParser(options), cmark_parser_free),
      m_root(growsTooLarge(text) ? paragraphOf(text.toUtf8()) : parse(m_parser.get(), text.toUtf8()), cmark_node_free)
{
}

QString MarkdownTree::html() const
{
    const std::unique_ptr<char, decltype(&std::free)> html(
        cmark_render_html(root(), CMARK_OPT_UNSAFE, cmark_parser_get_syntax_extensions(m_parser.get())), std::free);
    return QString::fromUtf8(html.get());
}

void walkMarkdown(cmark_node *node, const std::function<void(cmark_node *, bool)> &visit)
{
    const std::unique_ptr<cmark_iter, decltype(&cmark_iter_free)> walk(cmark_iter_new(node), cmark_iter_free);
    for (cmark_event_type event; (event = cmark_iter_next(walk.get())) != CMARK_EVENT_DONE;)
        visit(cmark_iter_get_node(walk.get()), event == CMARK_EVENT_ENTER);
}

QString literalOf(cmark_node *node) { return QString::fromUtf8(cmark_node_get_literal(node)); }

std::string_view kindOf(cmark_node *node) { return cmark_node_get_type_string(node); }
