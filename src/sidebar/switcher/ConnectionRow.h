#pragma once

#include "model/connection/Connection.h"

#include <QAbstractButton>

/// One saved connection in the switcher's list. A click chooses it.
class ConnectionRow final : public QAbstractButton {
    Q_OBJECT
public:
    enum class Session { none, connected, lost };

    ConnectionRow(const Connection &connection, Session session, QWidget *parent = nullptr);

    const Connection &connection() const { return m_connection; }

signals:
    void menuRequested(const QPoint &globalPlace);

protected:
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    Connection m_connection;
};
