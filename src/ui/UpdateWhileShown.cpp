#include "ui/UpdateWhileShown.h"

#include <QBasicTimer>
#include <QEvent>
#include <QWidget>

namespace {

class Updater final : public QObject {
public:
    Updater(QWidget *widget, std::function<void()> update) : QObject(widget), m_update(std::move(update))
    {
        widget->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Show) {
            m_update();
            m_timer.start(10'000, Qt::VeryCoarseTimer, this);
        } else if (event->type() == QEvent::Hide) {
            m_timer.stop();
        }
        return false;
    }

    void timerEvent(QTimerEvent *) override { m_update(); }

    std::function<void()> m_update;
    QBasicTimer m_timer;
};

}

void updateWhileShown(QWidget *widget, std::function<void()> update) { new Updater(widget, std::move(update)); }
