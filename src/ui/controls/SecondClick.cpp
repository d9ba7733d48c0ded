#include "ui/controls/SecondClick.h"

#include <QAbstractButton>
#include <QEvent>

namespace {

class SecondClickFilter final : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *, QEvent *event) override { return event->type() == QEvent::MouseButtonDblClick; }
};

}

void ignoreSecondClick(QAbstractButton *button) { button->installEventFilter(new SecondClickFilter(button)); }
