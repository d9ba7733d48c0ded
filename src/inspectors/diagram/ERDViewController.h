#pragma once

#include <QStackedWidget>

class ConnectionManager;

/// The entity-relationship diagram of the manager's current schema, which it follows. Nothing of it is saved.
class ERDViewController final : public QStackedWidget {
    Q_OBJECT
public:
    explicit ERDViewController(ConnectionManager &connectionManager, QWidget *parent = nullptr);
};
