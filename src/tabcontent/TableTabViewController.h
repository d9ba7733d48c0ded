#pragma once

#include "model/SchemaInfo.h"
#include "tabcontent/TabViewController.h"

class ConnectionManager;
class QStackedLayout;
class SQLDatabaseEngine;
class TableModeViewController;

/// The content of a tab of the kind `table`. It loads its table as soon as it is visible and its connection is the
/// active one.
class TableTabViewController final : public TabViewController {
    Q_OBJECT
public:
    TableTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    void didAppear() override;
    void stopExecution() override;
    bool holdsUncommittedWork() const override;

private:
    /// Null unless this tab's own connection is the active one.
    std::shared_ptr<SQLDatabaseEngine> engine() const;
    TableInfo table() const;
    void load();
    bool followSession();

    ConnectionManager &m_connections;
    QStackedLayout *m_pages;
    TableModeViewController *m_inner;
    bool m_hasLoaded = false;
};
