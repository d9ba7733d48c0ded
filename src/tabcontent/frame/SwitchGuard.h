#pragma once

#include <QTimer>
#include <QUuid>
#include <optional>

class QWidget;
class TabsCoordinator;
class ToastManager;
struct Connection;

/// Brings up the tabs of a connection that has opened. Who has waited for it gets them at once. Everybody else is busy: all
/// that they type stays together in the tab where they are, and the others come up at the first pause, or with the next
/// tab that is opened.
///
/// If another program has asked for the connection while the user was busy here, they also wait for as long as the keyboard
/// is in that tab.
class SwitchGuard final : public QObject {
public:
    /// `tabArea` is what shows the tabs.
    SwitchGuard(TabsCoordinator &tabs, QWidget *tabArea);

    /// Whether the tab that is coming up was not waited for.
    bool isLate() const { return m_isLate; }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void follow(const Connection &connection);
    void bringUp();
    bool isTabInUse() const;

    TabsCoordinator &m_tabs;
    QWidget *m_tabArea;
    ToastManager *m_toasts;
    /// Whose tabs wait.
    std::optional<QUuid> m_next;
    bool m_isAskedFromOutside = false;
    bool m_isLate = false;
    QTimer m_pause;
};
