#include "ui/controls/SecondClick.h"

#include <QAbstractButton>
#include <QKeyEvent>

namespace {

class SecondClickFilter final : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *, QEvent *event) override
    {
        return event->type() == QEvent::MouseButtonDblClick
            || (event->type() == QEvent::KeyPress && isHeldReturn(*static_cast<const QKeyEvent *>(event)));
    }
};

}

bool isHeldReturn(const QKeyEvent &event)
{
    return event.isAutoRepeat() && (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter);
}

void ignoreSecondClick(QAbstractButton *button) { button->installEventFilter(new SecondClickFilter(button)); }
