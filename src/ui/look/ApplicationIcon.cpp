#include "ui/look/ApplicationIcon.h"

#include <QPainter>
#include <QSvgRenderer>

// QIcon could read the drawing only through a plug-in that not every system has.
QIcon applicationIcon()
{
    QSvgRenderer drawing(QString(":/brindle.svg"));
    QIcon icon;
    for (const int size : { 32, 128 }) {
        QImage image(size, size, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        QPainter painter(&image);
        drawing.render(&painter);
        painter.end();
        icon.addPixmap(QPixmap::fromImage(image));
    }
    return icon;
}
