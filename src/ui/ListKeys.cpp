#include "ui/ListKeys.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QKeyEvent>

namespace {

class ReturnFilter final : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *view, QEvent *event) override
    {
        if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress)
            return false;
        const auto *key = static_cast<QKeyEvent *>(event);
        const bool isReturn = key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter;
        const bool isSentBelow = !event->spontaneous();
        if (!isReturn || isSentBelow)
            return false;
        event->accept();
        if (event->type() == QEvent::KeyPress) {
            QKeyEvent choice(QEvent::ShortcutOverride, key->key(), key->modifiers());
            QCoreApplication::sendEvent(view, &choice);
        }
        return true;
    }
};

}

void keepReturnInList(QWidget *list)
{
    static auto *filter = new ReturnFilter(qApp);
    list->findChild<QAbstractItemView *>()->installEventFilter(filter);
}
