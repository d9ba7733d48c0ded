#pragma once

#include "platform/waiting/LatestRequest.h"
#include "tabcontent/frame/TabViewController.h"

class ConnectionManager;
class DatabaseEngine;
class InsetErrorBanner;
class ProgressBarView;
class SchemaMapCanvasView;
struct TableInfo;

/// Every collection of the server as a card. It is read when the tab is shown, until it has cards from the open
/// session.
class SchemaMapTabViewController final : public TabViewController {
    Q_OBJECT
public:
    SchemaMapTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

    void didAppear() override;
    void stopExecution() override;

private:
    QCoro::Task<> loadSchema();
    void setLoading(bool isLoading);
    void showCardMenu(const TableInfo &collection, const QPoint &globalPosition);

    ConnectionManager &m_connections;
    ProgressBarView *m_progressBar;
    SchemaMapCanvasView *m_canvas;
    InsetErrorBanner *m_errorBanner;
    /// The session from which the cards have come.
    std::weak_ptr<DatabaseEngine> m_cardsFrom;
    LatestRequest m_schemaRequest;
};
