#pragma once

#include "tabs/TabRegistry.h"

#include <QCoroTask>
#include <QObject>
#include <functional>

/// Owns the open tabs of all connections, and posts `brindleTabsDidChange` after each change but that of a payload.
///
/// Opening, closing and activating concern the active connection. They are done when the call returns, unless the
/// user has to be asked about a tab that would go.
class TabsCoordinator final : public QObject {
    Q_OBJECT
public:
    using CloseGuard = std::function<QCoro::Task<bool>(QUuid tabId)>;
    using QueryKind = std::function<TabKind(const QUuid &connectionId)>;

    using QObject::QObject;

    /// Is asked before a tab is closed or a preview is replaced; after a no, nothing happens.
    void setCloseGuard(CloseGuard mayClose) { m_mayClose = std::move(mayClose); }

    /// Says in which kind of tab a connection's queries are written. Unless it is set, that is SQL.
    void setQueryKind(QueryKind kindFor) { m_queryKind = std::move(kindFor); }
    /// That of the active connection.
    TabKind queryKind() const;

    const TabRegistry &registry() const { return m_registry; }
    std::optional<QUuid> activeConnectionId() const { return m_registry.activeConnectionId; }
    // Null when there is none. The pointers hold until the next change.
    const TabSet *activeTabSet() const { return m_registry.activeSet(); }
    const TabModel *activeTab() const;

    /// Whether a tab can be opened; if not, emits `connectionNeeded`.
    bool requireConnection();
    /// Requires a connection. A filter counts for tables only: a new tab finds it in its payload, and one that is open
    /// also gets `brindleApplyInitialFilter`.
    void openTab(const TabKind &kind, bool preview = false, const std::optional<QString> &initialFilter = {});

    void openQueryTab();

    /// For a tab that needs its title or payload from the start. It gets the active connection.
    void addTab(TabModel tab);

    void activateTab(QUuid id);
    void activateTabAtIndex(qsizetype index);
    void promoteActivePreviewTab();

    void closeTab(QUuid id);
    void closeActiveTab();
    void closeTerminalTab(const TabKind &kind);

    // For a tab of any connection.
    void renameTab(QUuid id, const QString &title);
    /// False when the user keeps it.
    QCoro::Task<bool> removeTab(QUuid id);

    /// For a tab of any connection: its content may outlive a switch.
    void updatePayload(QUuid tabId, const TabPayload &payload);
    void keepDocument(QUuid tabId, const std::shared_ptr<QTextDocument> &document);
    /// For a payload that is too costly to make at every key: its tab says that it has changed, and hands it in on
    /// `payloadsWanted`.
    void announcePayloadChange() { emit payloadDidChange(); }
    /// Before saving: brings the announced changes into the registry.
    void collectPayloads() { emit payloadsWanted(); }

    /// Shows the connection's tabs; one that is new gets a query tab.
    void activateConnection(QUuid id);
    /// For a deleted connection: its tabs go unasked, since their edits have nowhere left to go.
    void forgetConnection(QUuid id);
    void restore(const TabRegistry &registry);

signals:
    /// Before it is looked whose tabs are shown, for one will be opened there.
    void openingTab();
    void connectionNeeded();
    void payloadDidChange();
    void payloadsWanted();

private:
    using Change = std::function<void(TabSet &)>;

    void changeSet(QUuid connectionId, const Change &change);
    void changeActiveSet(const Change &change);
    QCoro::Task<> changeSetIfTabMayGo(QUuid connectionId, QUuid leavingTab, Change change);

    TabRegistry m_registry;
    CloseGuard m_mayClose;
    QueryKind m_queryKind = [](const QUuid &) { return TabKind::sql(); };
};
