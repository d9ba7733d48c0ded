#include "cli/CommandLine.h"

#include <QCoreApplication>

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    QCoreApplication::setApplicationName("brin");
    QCoreApplication::setApplicationVersion(BRINDLE_VERSION);
    return int(runCommandLine(QCoreApplication::arguments()));
}
