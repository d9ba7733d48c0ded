#include "ui/Look.h"

#include <QApplication>
#include <QMainWindow>

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    QApplication::setApplicationName("Brindle");
    QApplication::setApplicationVersion(BRINDLE_VERSION);
    Look::apply(Look::Appearance::Dark);
    QMainWindow window;
    window.show();
    return QApplication::exec();
}
