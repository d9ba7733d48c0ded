#include "app/AppDelegate.h"
#include "app/SingleInstance.h"
#include "app/TerminationSignals.h"
#include "platform/files/Folders.h"
#include "ui/look/ApplicationIcon.h"

#include <QApplication>
#include <cstdlib>

static int run(int argc, char **argv)
{
    // It would lead every PostgreSQL connection through a socket to another server.
    qunsetenv("PGHOSTADDR");
    // On GNOME, Qt would draw the title bar in the desktop's colours, which may be white above a dark window.
    if (!qEnvironmentVariableIsSet("QT_WAYLAND_DECORATION"))
        qputenv("QT_WAYLAND_DECORATION", "bradient");

    QApplication application(argc, argv);
    QApplication::setApplicationName("Brindle");
    QApplication::setApplicationVersion(BRINDLE_VERSION);
    QApplication::setDesktopFileName("brindle");
    QApplication::setWindowIcon(applicationIcon());
    QApplication::setQuitOnLastWindowClosed(false);

    const QStringList arguments = QApplication::arguments().sliced(1);
    SingleInstance instance(applicationSupportFolder(), arguments);
    if (const auto role = instance.claim(); role != SingleInstance::Role::first)
        return role == SingleInstance::Role::handedOver ? EXIT_SUCCESS : EXIT_FAILURE;

    const TerminationSignals terminationSignals;
    AppDelegate delegate(arguments);
    QObject::connect(&instance, &SingleInstance::startedAgain, &delegate, &AppDelegate::showMainWindow);
    QObject::connect(&terminationSignals, &TerminationSignals::received, &delegate, &AppDelegate::shutDown);
    QObject::connect(&delegate, &AppDelegate::willShutDown, &instance, &SingleInstance::stopAnswering);
    QObject::connect(&delegate, &AppDelegate::didShutDown, [] { QApplication::exit(); });
    return QApplication::exec();
}

int main(int argc, char **argv)
{
    const int exitCode = run(argc, argv);
    // `exit` would destroy what threads still use, such as one that waits for a silent server.
    std::quick_exit(exitCode);
}
