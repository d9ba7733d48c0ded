#pragma once

#include <QList>
#include <QObject>

class QWidget;
class ToastView;

enum class ToastStyle { success, info, arrowDown };

/// Stacks short notices in the top right corner of a view, of which it is a child. They go by themselves.
/// Within a view that has a manager of its own, they join that one's stack.
class ToastManager final : public QObject {
    Q_OBJECT
public:
    explicit ToastManager(QWidget *parentView);

    void show(const QString &title, const QString &subtitle = {}, ToastStyle style = ToastStyle::success);
    void dismissAll();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QPoint placeOf(qsizetype slot) const;
    void restackWithout(ToastView *gone);

    QWidget *m_parentView;
    /// The oldest first, those that are fading out included.
    QList<ToastView *> m_activeToasts;
};
