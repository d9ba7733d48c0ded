#pragma once

#include "tabcontent/frame/TabViewController.h"

class ConnectionManager;

/// The diagram of the connection's tables.
class ERDTabViewController final : public TabViewController {
    Q_OBJECT
public:
    ERDTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections);

protected:
    void showEvent(QShowEvent *event) override;

private:
    ConnectionManager &m_connections;
};
