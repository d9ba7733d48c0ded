#pragma once

#include <QString>

class QColor;
class QFont;
class QPainter;
class QRect;

// For rows that hold several texts on one line: each is cut to the room that is left, and takes its width off it.

void drawRun(QPainter &painter, QRect &room, const QString &text, const QFont &font, const QColor &color);
/// At the right end, in at most half of the room.
void drawTrailingRun(QPainter &painter, QRect &room, const QString &text, const QFont &font, const QColor &color);
