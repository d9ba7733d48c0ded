#include "ui/PageWheel.h"

#include "ui/EventFilters.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QTimer>
#include <QWheelEvent>

namespace {

class PageWheel final : public QObject {
public:
    explicit PageWheel(QAbstractScrollArea *page) : QObject(page), m_page(page->viewport())
    {
        // Who reads along turns the wheel notch by notch.
        m_end.setInterval(std::chrono::seconds(1));
        m_end.setSingleShot(true);
        connect(&m_end, &QTimer::timeout, this, [this] { dropEventFilter(this); });
        m_page->installEventFilter(this);
    }

    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (event->type() != QEvent::Wheel)
            return false;
        const QPointF position = static_cast<QWheelEvent *>(event)->globalPosition();
        if (watched == m_page) { // nothing on the page has taken it
            m_position = position;
            m_end.start();
            addEventFilter(EventFilter::pageWheel, this);
            return false;
        }
        const bool hasMovedOn = (position - m_position).manhattanLength() > QApplication::startDragDistance();
        if (!m_end.isActive() || hasMovedOn || !m_page->isAncestorOf(qobject_cast<QWidget *>(watched)))
            return false;
        QCoreApplication::sendEvent(m_page, event);
        event->accept();
        return true;
    }

private:
    QWidget *m_page;
    QPointF m_position;
    QTimer m_end;
};

}

void keepWheelOnPage(QAbstractScrollArea *page) { new PageWheel(page); }
