#pragma once

#include <QPointer>
#include <QWidget>

class ToastManager;

/// Who has looked a column up in the sidebar, or copied a value from the results, goes on typing: not into the query,
/// but into what was clicked last. From there no key runs the query, which lacks its end; an UPDATE would change every
/// row.
class HalfQueryGuard final : public QObject {
public:
    /// `tabArea` is what holds the tabs.
    explicit HalfQueryGuard(QWidget *tabArea);

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    QPointer<QWidget> m_typedInto;
    ToastManager *m_toasts;
};
