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

bool SidebarNode::leadsToMatch(const QString &text) const
{
    return std::ranges::any_of(
        children(), [&text](const auto &child) { return child->matches(text) || child->leadsToMatch(text); });
}

SidebarNode::List SidebarNode::filterNodes(const List &nodes, const QString &text)
{
    List kept;
    for (const auto &node : nodes) {
        if (node->matches(text)) {
            kept.push_back(node);
        } else if (node->leadsToMatch(text)) {
            const auto matchingChildren = [node, text] { return filterNodes(node->children(), text); };
            kept.push_back(std::make_shared<SidebarNode>(node->m_kind, node->m_name, matchingChildren, node->m_record));
        }
    }
    return kept;
}
