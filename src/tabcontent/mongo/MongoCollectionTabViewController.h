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
    /// The one on screen.
    CollectionPage m_page;
    /// Of the one that was asked for last. Should it not have come, a refresh asks again.
    qint64 m_wantedSkip = 0;
    /// The session from which the page has come; none while an error is shown.
    std::weak_ptr<MongoEngine> m_loadedFrom;
    LatestRequest m_pageRequest;
};
