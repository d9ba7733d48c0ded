#include "cli/CommandLine.h"

#include <QCoreApplication>

int main(int argc, char **argv)
{
    qInstallMessageHandler([](auto...) { }); // it would tell that it reads and writes UTF-8 whatever the locale says
    const QCoreApplication application(argc, argv);
    qInstallMessageHandler(nullptr);
    QCoreApplication::setApplicationName("brin");
    QCoreApplication::setApplicationVersion(BRINDLE_VERSION);
    return int(runCommandLine(QCoreApplication::arguments()));
}
