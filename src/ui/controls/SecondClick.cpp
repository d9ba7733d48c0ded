#include "ui/controls/SecondClick.h"

#include "ui/EventFilters.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QWindow>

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
    static constexpr auto name = "lateStop";

    explicit LateStopFilter(QAbstractButton *button) : QObject(button), m_button(button)
    {
        setObjectName(name);
        button->installEventFilter(this);
    }

    void setStop(bool isStop)
    {
        if (std::exchange(m_isStop, isStop) == isStop)
            return;
        m_late = {};
        if (isStop)
            return m_sinceStop.start();
        m_button->setDown(false); // for a click that has begun already
        const bool isUnderPointer = m_button->rect().contains(m_button->mapFromGlobal(QCursor::pos()));
        if (m_sinceStop.hasExpired(500))
            m_late.setRemainingTime(isUnderPointer ? 1000 : QApplication::doubleClickInterval());
    }

    void forget() { m_late = {}; }

    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Leave)
            forget();
        return !m_late.hasExpired()
            && (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick);
    }

private:
    QAbstractButton *m_button;
    bool m_isStop = false;
    QElapsedTimer m_sinceStop;
    QDeadlineTimer m_late;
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
        const auto *click = static_cast<const QMouseEvent *>(event);
        if (event->type() != QEvent::MouseButtonDblClick
            && !click->flags().testFlag(Qt::MouseEventCreatedDoubleClick)) {
            m_pressed = receiver;
            // An open popup is told of the clicks beside it, too.
            const QSize size = static_cast<const QWindow *>(receiver)->size();
            m_isBeside = !QRect({}, size).contains(click->position().toPoint());
        }
        return receiver != m_pressed && !m_isBeside;
    }

private:
    QPointer<QObject> m_pressed;
    bool m_isBeside = false;
};

}

bool isReturn(const QKeyEvent &event) { return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter; }

bool isHeldReturn(const QKeyEvent &event) { return event.isAutoRepeat() && isReturn(event); }

void ignoreSecondClick(QAbstractButton *button) { button->installEventFilter(new SecondClickFilter(button)); }

static LateStopFilter *lateStopFilterOf(QAbstractButton *button)
{
    auto *filter = button->findChild<QObject *>(LateStopFilter::name, Qt::FindDirectChildrenOnly);
    return static_cast<LateStopFilter *>(filter ? filter : new LateStopFilter(button));
}

void setMeansStop(QAbstractButton *button, bool meansStop) { lateStopFilterOf(button)->setStop(meansStop); }

void forgetStop(QAbstractButton *button) { lateStopFilterOf(button)->forget(); }

void endHeldKeysWithTheirControl() { addEventFilter(EventFilter::heldKey, new HeldKeyFilter(qApp)); }

void endDoubleClicksWithTheirPopup() { addEventFilter(EventFilter::strayClick, new StrayClickFilter(qApp)); }
