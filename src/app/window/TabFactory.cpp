/*
 * Builds a tab's content with the maker of its kind, or a placeholder, and passes it through each
 * preparation in order.
 */
#include "app/window/TabFactory.h"

#include "tabcontent/frame/PlaceholderTabViewController.h"

TabViewController *TabFactory::make(const TabModel &tab) const
{
    const auto maker = m_makers.find(tab.kind.type());
    TabViewController *content
        = maker == m_makers.end() ? new PlaceholderTabViewController(tab, m_tabs) : maker->second(tab);
    for (const auto &prepare : m_preparations)
        prepare(content);
    return content;
}
