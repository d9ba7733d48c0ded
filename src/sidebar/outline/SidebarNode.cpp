#include "sidebar/outline/SidebarNode.h"

#include <algorithm>

SidebarNode::SidebarNode(Kind kind, QString name, List children, Record record)
    : m_kind(kind),
      m_name(std::move(name)),
      m_record(std::move(record)),
      m_children(std::move(children))
{
}

SidebarNode::SidebarNode(Kind kind, QString name, ChildMaker makeChildren, Record record)
    : m_kind(kind),
      m_name(std::move(name)),
      m_record(std::move(record)),
      m_makeChildren(std::move(makeChildren))
{
}

const SidebarNode::List &SidebarNode::children() const
{
    if (m_makeChildren)
        m_children = std::exchange(m_makeChildren, nullptr)();
    return m_children;
}

void SidebarNode::appendTextBelow(QString &text) const
{
    for (const auto &child : m_makeChildren ? m_makeChildren() : m_children) {
        text.append(child->m_name).append(QChar::Null); // nobody types it, so no match spans two rows
        child->appendTextBelow(text);
    }
}

bool SidebarNode::leadsToMatch(const QString &foldedText) const
{
    if (!table()) {
        return std::ranges::any_of(children(), [&foldedText](const auto &child) {
            return child->matches(foldedText) || child->leadsToMatch(foldedText);
        });
    }
    // One text for each table is far smaller and quicker to search than a node for each column.
    if (m_textBelow.isEmpty()) {
        QString text;
        appendTextBelow(text);
        m_textBelow = text.toCaseFolded();
    }
    return m_textBelow.contains(foldedText);
}

SidebarNode::List SidebarNode::filterNodes(const List &nodes, const QString &text)
{
    const QString foldedText = text.toCaseFolded();
    List kept;
    for (const auto &node : nodes) {
        if (node->matches(text)) {
            kept.push_back(node);
        } else if (node->leadsToMatch(foldedText)) {
            const auto matchingChildren = [node, text] { return filterNodes(node->children(), text); };
            kept.push_back(std::make_shared<SidebarNode>(node->m_kind, node->m_name, matchingChildren, node->m_record));
        }
    }
    return kept;
}
