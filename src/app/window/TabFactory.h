#pragma once

#include "tabcontent/frame/TabViewController.h"

#include <functional>
#include <map>

class ConnectionManager;

/// Knows which content each kind of tab has.
class TabFactory {
public:
    /// Never returns null, and changes no tabs.
    using Maker = std::function<TabViewController *(const TabModel &)>;

    TabFactory(TabsCoordinator &tabs, ConnectionManager &connections) : m_tabs(tabs), m_connections(connections) { }

    void add(TabKind::Type type, Maker make) { m_makers[type] = std::move(make); }
    /// For content that is made of its tab, the coordinator and the connection manager.
    template <typename Content> void add(TabKind::Type type)
    {
        add(type, [this](const TabModel &tab) { return new Content(tab, m_tabs, m_connections); });
    }

    /// For a feature that adds to the tabs of another: `prepare` gets each new content of this class.
    template <typename Content> void whenMade(std::function<void(Content &)> prepare)
    {
        m_preparations.push_back([prepare = std::move(prepare)](TabViewController *made) {
            if (auto *content = qobject_cast<Content *>(made))
                prepare(*content);
        });
    }

    /// A plain page for a kind that nobody has added. The caller owns it.
    TabViewController *make(const TabModel &tab) const;

private:
    TabsCoordinator &m_tabs;
    ConnectionManager &m_connections;
    std::map<TabKind::Type, Maker> m_makers;
    std::vector<std::function<void(TabViewController *)>> m_preparations;
};
