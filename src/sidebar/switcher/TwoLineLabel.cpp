#include "sidebar/switcher/TwoLineLabel.h"

#include <QPainter>
#include <QRegularExpression>
#include <QTextLayout>

TwoLineLabel::TwoLineLabel(const QString &text, const QFont &font, DesignTokens::DynamicColor color)
    : Label(QString(text).replace(QRegularExpression(R"(\R|\t)"), " "), font, color)
{
    setWordWrap(true);
}

int TwoLineLabel::heightForWidth(int width) const { return int(linesFor(width).size()) * fontMetrics().height(); }

void TwoLineLabel::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    QRect row(0, 0, width(), fontMetrics().height());
    for (const QString &line : linesFor(width())) {
        painter.drawText(row, Qt::TextSingleLine, line);
        row.translate(0, row.height());
    }
}

QStringList TwoLineLabel::linesFor(int width) const
{
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    QTextLayout layout(text(), font());
    layout.setTextOption(option);
    layout.beginLayout();
    QTextLine first = layout.createLine();
    first.setLineWidth(width);
    const QString rest = text().mid(first.textLength());
    QStringList lines { text().left(first.textLength()) };
    layout.endLayout();
    if (!rest.isEmpty())
        lines << fontMetrics().elidedText(rest, Qt::ElideRight, width);
    return lines;
}
