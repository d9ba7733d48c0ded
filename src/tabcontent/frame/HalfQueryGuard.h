#pragma once

#include "model/NotificationNames.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>
#include <optional>

class TabsCoordinator;
class ToastManager;

/// Who has looked a column up in the sidebar, or copied a value from the results, goes on typing: not into the query,
/// but into what was clicked last. From there no key runs the query, which lacks its end; an UPDATE would change every
/// row. Nor does a key run what has come up under the user's hands and nobody can have read yet, or anything on the
/// connection before while the user waits for another.
class HalfQueryGuard final : public QObject {
public:
    /// `tabArea` is what shows the tabs.
    HalfQueryGuard(const TabsCoordinator &tabs, QWidget *tabArea);

    /// Another tab has taken the place of the one that the user was busy with.
    void noteLateTab() { m_sinceLateTab.start(); }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    /// Why a key must not run the query now. Empty if it may.
    QString objection();

    const TabsCoordinator &m_tabs;
    QPointer<QWidget> m_typedInto;
    QElapsedTimer m_sinceLateTab;
    /// The connection that the user has chosen, until it is open or they know that it has failed.
    std::optional<ConnectingInfo> m_awaited;
    bool m_hasFailed = false;
    ToastManager *m_toasts;
};
