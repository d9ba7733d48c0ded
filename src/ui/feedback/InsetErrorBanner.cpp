#include "ui/feedback/InsetErrorBanner.h"

#include "ui/look/DesignTokens.h"
#include "ui/feedback/ErrorBannerView.h"

#include <QApplication>
#include <QBoxLayout>
#include <QEvent>

using namespace DesignTokens;

InsetErrorBanner::InsetErrorBanner(QWidget *view) : QWidget(view), m_banner(new ErrorBannerView)
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(12, Metric::gap, 12, Metric::gap);
    layout->addWidget(m_banner);
    connect(m_banner, &ErrorBannerView::dismissed, this, &QWidget::hide);
    view->installEventFilter(this);
    installEventFilter(this);
    // Later, because a view scrolls to the field only then.
    connect(qApp, &QApplication::focusChanged, this, &InsetErrorBanner::place, Qt::QueuedConnection);
    hide();
}

void InsetErrorBanner::showError(const QString &message, const QString &detail)
{
    m_banner->showError(message, detail);
    place();
    show();
    raise();
}

bool InsetErrorBanner::eventFilter(QObject *watched, QEvent *event)
{
    // The height of a new text is known only by then.
    if (event->type() == (watched == this ? QEvent::LayoutRequest : QEvent::Resize))
        place();
    return false;
}

void InsetErrorBanner::place()
{
    const QSize room = parentWidget()->size();
    const int height = std::min(heightForWidth(room.width()), room.height());
    const QRect top(0, 0, room.width(), height), bottom = top.translated(0, room.height() - height);
    const QWidget *field = window()->focusWidget();
    const QRect typedInto
        = parentWidget()->isAncestorOf(field) ? QRect(field->mapTo(parentWidget(), QPoint()), field->size()) : QRect();
    setGeometry(typedInto.intersects(bottom) && !typedInto.intersects(top) ? top : bottom);
}
