#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QWidget>

class ToastManager;

/// Who has looked a column up in the sidebar, or copied a value from the results, goes on typing: not into the query,
/// but into what was clicked last. From there no key runs the query, which lacks its end; an UPDATE would change every
/// row. Nor does a key run what has come up under the user's hands and nobody can have read yet.
class HalfQueryGuard final : public QObject {
public:
    /// `tabArea` is what holds the tabs.
    explicit HalfQueryGuard(QWidget *tabArea);

    /// Another tab has taken the place of the one that the user was busy with.
    void noteLateTab() { m_sinceLateTab.start(); }

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    QPointer<QWidget> m_typedInto;
    QElapsedTimer m_sinceLateTab;
    ToastManager *m_toasts;
};
