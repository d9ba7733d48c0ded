#pragma once

#include "ui/controls/ConnectionStatusDotView.h"

class ConnectionManager;

/// Shows in the toolbar how the connection stands.
class ConnectionIndicator final : public QWidget {
    Q_OBJECT
public:
    explicit ConnectionIndicator(const ConnectionManager &connections, QWidget *parent = nullptr);

    QSize sizeHint() const override;

private:
    void showActiveConnection();

    const ConnectionManager &m_connections;
    ConnectionStatusDotView *m_status;
};
