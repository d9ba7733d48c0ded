#include "ui/InSight.h"

#include <QCoreApplication>
#include <QWidget>

const QEvent::Type ShowRequest::type = QEvent::Type(QEvent::registerEventType());

bool bringIntoSight(const QWidget &view)
{
    ShowRequest request(view);
    for (QWidget *around = view.parentWidget(); around && !view.isVisible(); around = around->parentWidget())
        QCoreApplication::sendEvent(around, &request);
    return request.isAccepted();
}
