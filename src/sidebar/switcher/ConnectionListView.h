#pragma once

#include "sidebar/switcher/SwitcherActions.h"

#include <QWidget>

class ConnectionRow;
class QLabel;
class QLineEdit;
class QScrollArea;
class QVBoxLayout;

/// The content of the switcher's popover: the saved connections under a search field.
class ConnectionListView final : public QWidget {
    Q_OBJECT
public:
    explicit ConnectionListView(SwitcherActions addedActions, QWidget *parent = nullptr);

    /// The search text stays. `unreadableFile` holds connections that are missing from these.
    void setConnections(const QList<Connection> &connections, const std::optional<Connection> &activeConnection,
                        bool isActiveLost, const std::optional<QString> &unreadableFile);

signals:
    void connectionSelected(const Connection &connection);
    void editRequested(const Connection &connection);
    void deleteRequested(const Connection &connection);
    void addRequested();
    void closeRequested();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QLayout *makeBottomBar();
    void showMenu(const Connection &connection, const QPoint &globalPlace);
    ConnectionRow *rowForReturn() const;
    void applySearch();
    QList<ConnectionRow *> matchingRows() const;
    void moveFocus(const QObject *from, int step);

    SwitcherActions m_addedActions;
    QLineEdit *m_search;
    QScrollArea *m_scrollArea;
    QVBoxLayout *m_rowLayout;
    QLabel *m_emptyNote;
    std::optional<QString> m_unreadableFile;
    QList<ConnectionRow *> m_rows;
};
