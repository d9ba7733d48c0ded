#pragma once

#include "model/NotificationNames.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>
#include <optional>

class ToastManager;

/// No key runs a query that the user cannot mean:
/// - What they typed last went elsewhere, such as into the sidebar's filter or the results. So the query lacks its end, and
///   an UPDATE would change every row.
/// - It has come up under their hands, and nobody can have read it yet.
/// - They wait for a connection to open, and it would run on the one before.
class RunKeyGuard final : public QObject {
public:
    /// `tabArea` is what shows the tabs.
    explicit RunKeyGuard(QWidget *tabArea);

    /// Another tab has taken the place of the one that the user was busy with.
    void noteLateTab() { m_sinceLateTab.start(); }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    /// Why a key must not run the query now. Empty if it may.
    QString objection();

    QPointer<QWidget> m_typedInto;
    QElapsedTimer m_sinceLateTab;
    /// The connection that the user has chosen, until it is open or they know that it will not be.
    std::optional<ConnectingInfo> m_awaited;
    bool m_hasFailed = false;
    /// The question about leaving the one before has gone by itself.
    bool m_isUnanswered = false;
    ToastManager *m_toasts;
};
