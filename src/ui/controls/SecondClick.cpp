#include "ui/controls/SecondClick.h"

#include "ui/EventFilters.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QTimer>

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

class LateStopFilter final : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *, QEvent *event) override { return event->type() == QEvent::MouseButtonPress; }
};

class HeldKeyFilter final : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        // The window gets a key before its controls.
        if (!receiver->isWindowType() || (event->type() != QEvent::KeyPress && event->type() != QEvent::KeyRelease))
            return false;
        const auto *key = static_cast<const QKeyEvent *>(event);
        const Stroke stroke { key->key(), key->timestamp() };
        if (event->type() == QEvent::KeyRelease) {
            if (stroke.time != 0) // as it is while a screen reader listens
                m_released = stroke;
            return false;
        }
        // X11 repeats a key by a release and a press at the same time, in which Qt sees a new press if that arrives late.
        const bool isHeld = key->isAutoRepeat() || stroke == m_released;
        QWidget *popup = QApplication::activePopupWidget();
        QWidget *control = popup ? popup : QApplication::focusWidget();
        if (!isHeld)
            m_control = control;
        const bool decides = key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter || key->key() == Qt::Key_Space
            || key->key() == Qt::Key_Escape;
        return decides && control != m_control;
    }

private:
    struct Stroke {
        int key = 0;
        quint64 time = 0;

        bool operator==(const Stroke &) const = default;
    };

    Stroke m_released;
    QPointer<QWidget> m_control;
};

/// Works on what the window system reports, before it is known which control lies there.
class StrayClickFilter final : public QObject {
public:
    using QObject::QObject;
    bool eventFilter(QObject *receiver, QEvent *event) override
    {
        if (!receiver->isWindowType())
            return false;
        if (event->type() != QEvent::MouseButtonPress && event->type() != QEvent::MouseButtonDblClick)
            return false;
        const bool isSecond = event->type() == QEvent::MouseButtonDblClick
            || static_cast<QMouseEvent *>(event)->flags().testFlag(Qt::MouseEventCreatedDoubleClick);
        if (!isSecond)
            m_pressed = receiver;
        return receiver != m_pressed;
    }

private:
    QPointer<QObject> m_pressed;
};

}

bool isReturn(const QKeyEvent &event) { return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter; }

bool isHeldReturn(const QKeyEvent &event) { return event.isAutoRepeat() && isReturn(event); }

void ignoreSecondClick(QAbstractButton *button) { button->installEventFilter(new SecondClickFilter(button)); }

void ignoreLateStop(QAbstractButton *button)
{
    button->setDown(false); // for a click that has begun already
    auto *filter = new LateStopFilter(button);
    button->installEventFilter(filter);
    QTimer::singleShot(QApplication::doubleClickInterval(), filter, &QObject::deleteLater);
}

void endHeldKeysWithTheirControl() { addEventFilter(EventFilter::heldKey, new HeldKeyFilter(qApp)); }

void endDoubleClicksWithTheirPopup() { addEventFilter(EventFilter::strayClick, new StrayClickFilter(qApp)); }
