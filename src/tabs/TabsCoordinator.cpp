#include "tabs/TabsCoordinator.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"

/// The tab that the request lands on takes its filter, or loses the one that it has not applied yet.
static void openWithFilter(TabSet &set, const TabModel &newTab, const std::optional<QString> &filter)
{
    const bool wasOpen = set.tabReusedFor(newTab.kind);
    set.open(newTab);
    const TabModel opened = *set.activeTab();
    if (!std::holds_alternative<TablePayload>(opened.payload))
        return;
    const bool hasFilter = filter && !filter->isEmpty();
    auto payload = std::get<TablePayload>(opened.payload);
    payload.initialFilter = hasFilter ? filter : std::nullopt;
    set.updatePayload(opened.id, payload);
    if (wasOpen && hasFilter)
        notifications().post(brindleApplyInitialFilter, { opened.id, *filter });
}

const TabModel *TabsCoordinator::activeTab() const
{
    const TabSet *set = activeTabSet();
    return set ? set->activeTab() : nullptr;
}

TabKind TabsCoordinator::queryKind() const { return m_queryKind(activeConnectionId().value_or(QUuid())); }

bool TabsCoordinator::requireConnection()
{
    emit openingTab();
    if (activeTabSet())
        return true;
    emit connectionNeeded();
    return false;
}

void TabsCoordinator::openTab(const TabKind &kind, bool preview, const std::optional<QString> &initialFilter)
{
    if (!requireConnection())
        return;
    const TabModel tab { .connectionId = *activeConnectionId(), .kind = kind, .isPreview = preview };
    const auto open = [tab, initialFilter](TabSet &set) { openWithFilter(set, tab, initialFilter); };
    if (const TabModel *replaced = activeTabSet()->previewReplacedBy(tab))
        launch(changeSetIfTabMayGo(tab.connectionId, replaced->id, open));
    else
        changeActiveSet(open);
}

void TabsCoordinator::openQueryTab()
{
    if (requireConnection())
        openTab(queryKind());
}

void TabsCoordinator::addTab(TabModel tab)
{
    changeActiveSet([&tab](TabSet &set) {
        tab.connectionId = set.connectionId;
        set.open(tab);
    });
}

void TabsCoordinator::activateTab(QUuid id)
{
    changeActiveSet([id](TabSet &set) { set.activate(id); });
}

void TabsCoordinator::activateTabAtIndex(qsizetype index)
{
    if (const TabSet *set = activeTabSet(); set && index >= 0 && index < set->tabs.size())
        activateTab(set->tabs.at(index).id);
}

void TabsCoordinator::promoteActivePreviewTab()
{
    if (const TabModel *tab = activeTab(); tab && tab->isPreview)
        changeActiveSet([id = tab->id](TabSet &set) { set.promote(id); });
}

void TabsCoordinator::closeTab(QUuid id)
{
    if (const TabSet *shown = activeTabSet(); shown && shown->tab(id))
        launch(changeSetIfTabMayGo(*activeConnectionId(), id, [id](TabSet &set) { set.close(id); }));
}

void TabsCoordinator::closeActiveTab()
{
    if (const TabModel *tab = activeTab())
        closeTab(tab->id);
}

void TabsCoordinator::closeTerminalTab(const TabKind &kind)
{
    const TabSet *set = activeTabSet();
    if (const TabModel *tab = set ? set->firstTabOfKind(kind) : nullptr)
        closeTab(tab->id);
}

void TabsCoordinator::renameTab(QUuid id, const QString &title)
{
    if (const TabModel *tab = m_registry.tab(id))
        changeSet(tab->connectionId, [&](TabSet &set) { set.rename(id, title); });
}

QCoro::Task<bool> TabsCoordinator::removeTab(QUuid id)
{
    if (const TabModel *tab = m_registry.tab(id))
        co_await changeSetIfTabMayGo(tab->connectionId, id, [id](TabSet &set) { set.close(id); });
    co_return !m_registry.tab(id);
}

void TabsCoordinator::updatePayload(QUuid tabId, const TabPayload &payload)
{
    for (TabSet &set : m_registry.sets)
        set.updatePayload(tabId, payload);
    emit payloadDidChange();
}

void TabsCoordinator::keepDocument(QUuid tabId, const std::shared_ptr<QTextDocument> &document)
{
    for (TabSet &set : m_registry.sets)
        set.keepDocument(tabId, document);
}

void TabsCoordinator::activateConnection(QUuid id)
{
    const bool isNew = !m_registry.tabSet(id);
    m_registry.activate(id);
    if (isNew)
        m_registry.sets[id].open({ .connectionId = id, .kind = m_queryKind(id) });
    notifications().post(brindleTabsDidChange);
}

void TabsCoordinator::forgetConnection(QUuid id)
{
    m_registry.removeSet(id);
    notifications().post(brindleTabsDidChange);
}

void TabsCoordinator::restore(const TabRegistry &registry)
{
    m_registry = registry;
    notifications().post(brindleTabsDidChange);
}

void TabsCoordinator::changeSet(QUuid connectionId, const Change &change)
{
    if (!m_registry.tabSet(connectionId))
        return;
    change(m_registry.sets[connectionId]);
    notifications().post(brindleTabsDidChange);
}

void TabsCoordinator::changeActiveSet(const Change &change)
{
    if (const auto connectionId = activeConnectionId())
        changeSet(*connectionId, change);
}

// Names the connection, because another one may become active while a question is open.
QCoro::Task<> TabsCoordinator::changeSetIfTabMayGo(QUuid connectionId, QUuid leavingTab, Change change)
{
    if (!m_mayClose || co_await awaitFor(this, m_mayClose(leavingTab)))
        changeSet(connectionId, change);
}
