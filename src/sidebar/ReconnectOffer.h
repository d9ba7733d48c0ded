#pragma once

#include "model/connection/Connection.h"

#include <QWidget>

class ConnectionManager;
class QLabel;

/// Says whose tabs are shown before anything is connected, and offers to connect there. It is visible while that
/// connection is still saved and none has been opened.
class ReconnectOffer final : public QWidget {
    Q_OBJECT
public:
    explicit ReconnectOffer(const ConnectionManager &manager, QWidget *parent = nullptr);

    void offer(const QUuid &connectionId);

signals:
    void accepted(const Connection &connection);

private:
    void refresh();

    const ConnectionManager &m_manager;
    QLabel *m_note;
    QUuid m_connectionId;
};
