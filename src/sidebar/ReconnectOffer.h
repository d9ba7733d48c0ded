#pragma once

#include "model/connection/Connection.h"

#include <QWidget>

class ConnectionManager;
class QLabel;

/// Offers to connect again: where the tabs belong that are shown before anything is connected, for as long as that
/// connection is still saved, and where the active session has been lost or its connection was edited.
class ReconnectOffer final : public QWidget {
    Q_OBJECT
public:
    explicit ReconnectOffer(const ConnectionManager &manager, QWidget *parent = nullptr);

    void offer(const QUuid &connectionId);

signals:
    void accepted(const Connection &connection);

private:
    std::optional<Connection> offered() const;
    void refresh();

    const ConnectionManager &m_manager;
    QLabel *m_note;
    QUuid m_connectionId;
};
