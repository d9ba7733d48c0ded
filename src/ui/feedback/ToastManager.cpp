#include "ui/feedback/ToastManager.h"

#include "ui/look/Look.h"
#include "ui/feedback/ToastView.h"

#include <QEvent>

static constexpr int maxVisible = 3;
static constexpr int topMargin = 8;
static constexpr int rightMargin = 12;
static constexpr int spacing = 6;

ToastManager::ToastManager(QWidget *parentView, Reach reach)
    : QObject(parentView),
      m_parentView(parentView),
      m_reach(reach)
{
    parentView->installEventFilter(this);
}

ToastManager &ToastManager::of(QWidget *view)
{
    auto *own = view->findChild<ToastManager *>({}, Qt::FindDirectChildrenOnly);
    return own ? *own : *new ToastManager(view);
}

void ToastManager::show(const QString &title, const QString &subtitle, ToastStyle style)
{
    for (const QWidget *view = m_parentView; !view->isWindow();) {
        view = view->parentWidget();
        auto *outer = view->findChild<ToastManager *>({}, Qt::FindDirectChildrenOnly);
        if (outer && outer->m_reach == Reach::alsoViewsWithin)
            return outer->show(title, subtitle, style);
    }
    auto *toast = new ToastView(title, subtitle, style, m_parentView);
    connect(toast, &ToastView::dismissed, this, [this, toast] { restackWithout(toast); });
    m_activeToasts.append(toast);
    toast->move(placeOf(m_activeToasts.size() - 1));
    for (qsizetype slot = 0; slot < m_activeToasts.size() - maxVisible; ++slot)
        m_activeToasts[slot]->dismiss();
    const std::chrono::milliseconds toRead(60 * (title.size() + subtitle.size()));
    toast->present(std::clamp<std::chrono::milliseconds>(toRead, std::chrono::seconds(4), std::chrono::seconds(12)));
}

void ToastManager::dismissAll()
{
    for (ToastView *toast : std::as_const(m_activeToasts))
        toast->dismiss();
}

bool ToastManager::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Resize) {
        for (qsizetype slot = 0; slot < m_activeToasts.size(); ++slot)
            m_activeToasts[slot]->move(placeOf(slot));
    }
    return false;
}

QPoint ToastManager::placeOf(qsizetype slot) const
{
    int top = topMargin - Look::shadowExtent;
    for (const ToastView *above : m_activeToasts.first(slot))
        top += above->height() - 2 * Look::shadowExtent + spacing;
    return { m_parentView->width() - rightMargin + Look::shadowExtent - m_activeToasts[slot]->width(), top };
}

void ToastManager::restackWithout(ToastView *gone)
{
    m_activeToasts.removeOne(gone);
    for (qsizetype slot = 0; slot < m_activeToasts.size(); ++slot)
        m_activeToasts[slot]->glideTo(placeOf(slot).y());
}
