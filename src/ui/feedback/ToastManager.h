#pragma once

#include <QList>
#include <QObject>

class QWidget;
class ToastView;

enum class ToastStyle { success, info, warning };

/// Stacks short notices in the top right corner of a view, of which it is a child. They go by themselves.
class ToastManager final : public QObject {
    Q_OBJECT
public:
    /// The notices of views within may join this stack, so that two stacks in one corner do not cover each other.
    enum class Reach { ownNotices, alsoViewsWithin };

    explicit ToastManager(QWidget *parentView, Reach reach = Reach::ownNotices);
    /// One that the view has already, or a new one.
    static ToastManager &of(QWidget *view);

    void show(const QString &title, const QString &subtitle = {}, ToastStyle style = ToastStyle::success);
    void dismissAll();
    bool isShowing() const { return !m_activeToasts.isEmpty(); }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QPoint placeOf(qsizetype slot) const;
    void restackWithout(ToastView *gone);

    QWidget *m_parentView;
    Reach m_reach;
    /// The oldest first, those that are fading out included.
    QList<ToastView *> m_activeToasts;
};
