#pragma once

#include "model/connection/Connection.h"
#include "sidebar/switcher/SwitcherActions.h"

#include <QAbstractButton>
#include <QPointer>

class ConnectionListView;
class ProgressBarView;
class QHBoxLayout;

/// The button at the top of the sidebar. It shows the active connection and opens the list of all saved ones; what is
/// chosen there is reported once the list has closed.
class ConnectionSwitcherView final : public QAbstractButton {
    Q_OBJECT
public:
    struct State {
        QList<Connection> connections;
        std::optional<Connection> activeConnection;
        /// The one that is being opened, which can be stopped.
        std::optional<Connection> pendingConnection;
        bool isActiveLost = false;
        /// Holds connections that are missing from these.
        std::optional<QString> unreadableFile;
    };

    explicit ConnectionSwitcherView(QWidget *parent = nullptr);

    void setState(State state);
    void showList();
    SwitcherActions &addedActions() { return m_addedActions; }

signals:
    void connectionSelected(const Connection &connection);
    void editRequested(const Connection &connection);
    void deleteRequested(const Connection &connection);
    void addRequested();
    void stopRequested();

protected:
    void leaveEvent(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    State m_state;
    SwitcherActions m_addedActions;
    QHBoxLayout *m_layout;
    QWidget *m_lostMark;
    QWidget *m_chevron;
    QAbstractButton *m_stopButton;
    ProgressBarView *m_progressBar;
    QWidget *m_summary = nullptr;
    /// While it is open.
    QPointer<ConnectionListView> m_list;
};
