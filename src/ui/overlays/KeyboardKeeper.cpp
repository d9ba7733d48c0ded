#include "ui/overlays/KeyboardKeeper.h"

#include <QApplication>
#include <QTimer>
#include <QWidget>
#include <QWindow>

using namespace std::chrono_literals;

static bool restsUnder(const QWindow *window, const QWidget *dialog)
{
    const QWidget *owner = dialog->parentWidget();
    while (owner && owner->windowHandle() != window)
        owner = owner->parentWidget();
    return window && owner;
}

void keepKeyboardInDialogs()
{
    auto *timer = new QTimer(qApp);
    timer->setSingleShot(true);
    timer->setInterval(100ms); // a window manager grants nothing that was asked for before the click
    QObject::connect(timer, &QTimer::timeout, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        if (dialog && restsUnder(QGuiApplication::focusWindow(), dialog))
            dialog->activateWindow();
    });
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, timer, qOverload<>(&QTimer::start));
}
