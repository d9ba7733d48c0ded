#include "ui/overlays/MenuKey.h"

#include "ui/EventFilters.h"

#include <QApplication>
#include <QContextMenuEvent>

namespace {

class ShiftF10Filter final : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        if (event->type() != QEvent::KeyPress
            || static_cast<QKeyEvent *>(event)->keyCombination() != (Qt::SHIFT | Qt::Key_F10))
            return false;
        QWidget *view = receiver->isWidgetType() ? static_cast<QWidget *>(receiver) : QApplication::focusWidget();
        if (view) {
            const QPoint place = view->inputMethodQuery(Qt::ImCursorRectangle).toRect().center();
            QContextMenuEvent request(QContextMenuEvent::Keyboard, place, view->mapToGlobal(place));
            QCoreApplication::sendEvent(view, &request);
        }
        return true;
    }
};

}

void offerMenusByShiftF10() { addEventFilter(EventFilter::menuKey, new ShiftF10Filter(qApp)); }
