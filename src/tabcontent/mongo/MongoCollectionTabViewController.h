#pragma once

#include "inspectors/CellInspector.h"
#include "platform/waiting/LatestRequest.h"
#include "tabcontent/frame/TabViewController.h"
#include "tabcontent/mongo/CollectionPage.h"

class ConnectionManager;
class DataGridViewController;
class MongoCollectionFooterView;
class MongoEngine;

/// Pages through the documents of one collection. Nothing of it is saved.
class MongoCollectionTabViewController final : public TabViewController {
    Q_OBJECT
public:
    MongoCollectionTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    void didAppear() override;
    void stopExecution() override;

private:
    void connectFooter();
    QString queryText() const;
    void goTo(qint64 skip);
    QCoro::Task<> loadPage();
    void showState(bool isLoading, std::optional<QString> error = {});

    ConnectionManager &m_connections;
    DataGridViewController *m_grid;
    MongoCollectionFooterView *m_footer;
    CellInspector m_inspector { JSONInspectorSurface::mongoCollection };
    CollectionPage m_page;
    /// The session from which the page has come; none while an error is shown.
    std::weak_ptr<MongoEngine> m_loadedFrom;
    LatestRequest m_pageRequest;
};
