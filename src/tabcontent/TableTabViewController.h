#pragma once

#include "model/SchemaInfo.h"
#include "model/connection/Connection.h"
#include "tabcontent/frame/TabViewController.h"

#include <QCoroTask>

class ConnectionManager;
class QStackedLayout;
class SQLDatabaseEngine;
class TableModeViewController;
struct SnapshotRoot;

/// The content of a tab of the kind `table`. It loads its table as soon as it is visible and its connection is the
/// active one.
class TableTabViewController final : public TabViewController {
    Q_OBJECT
public:
    TableTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    /// Offers "Bring to Local" on the rows. To be set before the table is loaded.
    void setOnBringRowToLocal(std::function<void(const SnapshotRoot &)> bring);

    void didAppear() override;
    void stopExecution() override;
    bool holdsUncommittedWork() const override;
    QList<Question> lossQuestions() override;

protected:
    QString connectionName() const override;

private:
    /// Null unless this tab's own connection is the active one.
    std::shared_ptr<SQLDatabaseEngine> engine() const;
    TableInfo table() const;
    QCoro::Task<> readStructure();
    void load();
    /// The connection was edited since the table was loaded. Needs an engine.
    bool leadsElsewhereNow() const;
    /// True when it fetches the rows again.
    bool followSession();

    ConnectionManager &m_connections;
    QStackedLayout *m_pages;
    TableModeViewController *m_inner;
    /// Where the rows come from.
    std::optional<Connection> m_source;
    bool m_hasLoaded = false;
};
