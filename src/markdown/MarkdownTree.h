#pragma once

#include <QString>
#include <cmark-gfm-core-extensions.h>
#include <cmark-gfm.h>
#include <functional>
#include <memory>

/// GitHub-flavoured Markdown, parsed with tables, strikethrough and task lists. It owns its nodes. Any text parses, and
/// may nest many thousand levels deep: who walks it by recursion must stop at a depth. A text that would grow out of all
/// proportion, by a vast table or links to one long definition, becomes a single paragraph.
class MarkdownTree {
public:
    /// `options` are cmark's, such as CMARK_OPT_SMART.
    explicit MarkdownTree(const QString &text, int options = CMARK_OPT_DEFAULT);

    cmark_node *root() const { return m_root.get(); }

    /// Raw HTML stays as it was written.
    QString html() const;

private:
    std::unique_ptr<cmark_parser, decltype(&cmark_parser_free)> m_parser;
    std::unique_ptr<cmark_node, decltype(&cmark_node_free)> m_root;
};

/// Visits the node and all below it in the text's order, without recursion. A node that can have children is visited
/// when it is entered and when it is left, any other only once.
void walkMarkdown(cmark_node *node, const std::function<void(cmark_node *, bool isEntering)> &visit);

/// The text of a run, of code or of raw HTML; empty for other nodes.
QString literalOf(cmark_node *node);

/// The name of its kind, which is the only way to tell the extensions' nodes: "table", "table_header", "table_row",
/// "table_cell", "strikethrough", "tasklist".
std::string_view kindOf(cmark_node *node);
