#include "ui/chart/NotebookChartView.h"

#include "model/cell/CellResult.h"
#include "platform/text/CountText.h"
#include "ui/look/DesignTokens.h"
#include "ui/Labels.h"
#include "ui/chart/ValueAxis.h"

#include <QPainter>
#include <QPainterPath>
#include <cmath>

using namespace DesignTokens;

namespace {

constexpr int chartHeight = 240;
constexpr int textLine = 18;
constexpr int widestLabel = 140;
constexpr int narrowestLabel = 64;
constexpr double holeShare = 0.4;

void drawLabel(QPainter &painter, const QRectF &place, Qt::Alignment alignment, const QString &text, QColor color)
{
    painter.setPen(color);
    painter.drawText(place, int(alignment | Qt::AlignVCenter) | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(excerpt(text, 100, 1), Qt::ElideRight, int(place.width())));
}

int widthOfLabels(const QPainter &painter, const QList<ChartPoint> &points)
{
    int width = 0;
    for (qsizetype index = 0; index < points.size() && width < widestLabel; ++index)
        width = std::max(width, painter.fontMetrics().horizontalAdvance(points[index].label.left(100)) + 2);
    return std::min(width, widestLabel);
}

/// Where the points of a bar or line chart lie: each in a slot of its own.
struct Plot {
    QRectF area;
    const QList<ChartPoint> &points;
    ValueAxis axis { points };

    double slot() const { return area.width() / double(points.size()); }
    double x(qsizetype index) const { return area.left() + (double(index) + 0.5) * slot(); }
    double y(double value) const { return area.bottom() - axis.shareOf(value) * area.height(); }
};

void drawCategories(QPainter &painter, const Plot &plot, const QRectF &bounds)
{
    // Room for a typical label, so that one long one is cut and does not cost the others their place.
    constexpr int gap = 4;
    QList<int> widths;
    for (qsizetype index = 0; index < plot.points.size(); index += plot.points.size() / 20 + 1)
        widths.append(widthOfLabels(painter, { plot.points[index] }));
    std::ranges::sort(widths);
    const int wanted = widths[widths.size() / 2] + (plot.slot() < 20 ? 3 * gap : gap);
    const auto stride = plot.slot() >= narrowestLabel ? 1 : qsizetype(std::ceil(wanted / plot.slot()));
    const double width = double(stride) * plot.slot() - gap;
    for (qsizetype index = stride / 2; index < plot.points.size(); index += stride) {
        const QRectF place(plot.x(index) - width / 2, plot.area.bottom() + 2, width, textLine);
        if (place.right() <= bounds.right() + Metric::gap)
            drawLabel(painter, place, Qt::AlignHCenter, plot.points[index].label, Color::tertiaryLabel);
    }
}

void drawBars(QPainter &painter, const Plot &plot)
{
    // Hundreds of bars that touch show neither a gradient nor smooth edges, and paint far faster without them.
    const bool areThin = plot.slot() < 3;
    const double width = areThin ? std::max(plot.slot(), 1.0) : std::min(plot.slot() * 0.7, 96.0);
    painter.setRenderHint(QPainter::Antialiasing, !areThin);
    QLinearGradient gradient(plot.area.topLeft(), plot.area.bottomLeft());
    gradient.setStops({ { 0, Color::systemBlue.withAlpha(0.7) }, { 1, Color::systemBlue } });
    const QBrush fill = areThin ? QBrush(QColor(Color::systemBlue)) : QBrush(gradient);
    for (qsizetype index = 0; index < plot.points.size(); ++index) {
        const QRectF bar(QPointF(plot.x(index) - width / 2, plot.y(plot.points[index].value)),
                         QPointF(plot.x(index) + width / 2, plot.y(0)));
        painter.fillRect(bar.normalized(), fill);
    }
}

void drawLine(QPainter &painter, const Plot &plot)
{
    const double radius = std::clamp(plot.slot() / 3, 1.0, 3.0);
    const auto placeOf = [&plot](qsizetype index) { return QPointF(plot.x(index), plot.y(plot.points[index].value)); };
    // Piece by piece: one smoothed path that crosses itself a thousand times takes far longer to fill.
    painter.setPen(QPen(QColor(Color::systemBlue), std::min(radius, 2.0)));
    for (qsizetype index = 1; index < plot.points.size(); ++index)
        painter.drawLine(placeOf(index - 1), placeOf(index));
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(Color::systemBlue));
    for (qsizetype index = 0; index < plot.points.size(); ++index)
        painter.drawEllipse(placeOf(index), radius, radius);
}

void drawOnAxes(QPainter &painter, const QRectF &bounds, ChartType type, const QList<ChartPoint> &points)
{
    Plot plot { bounds, points };
    const QList<ChartPoint> ticks = plot.axis.ticks();
    const int tickWidth = std::min(widthOfLabels(painter, ticks), int(bounds.width() / 4));
    plot.area.adjust(tickWidth + Metric::gap, textLine / 2, 0, -textLine);
    for (const ChartPoint &tick : ticks) {
        const double y = std::round(plot.y(tick.value));
        painter.fillRect(QRectF(plot.area.left(), y, plot.area.width(), 1),
                         tick.value == 0 ? Color::panelBorder : Color::gridLine);
        drawLabel(painter, QRectF(bounds.left(), y - textLine / 2, tickWidth, textLine), Qt::AlignRight, tick.label,
                  Color::tertiaryLabel);
    }
    drawCategories(painter, plot, bounds);
    (type == ChartType::bar ? drawBars : drawLine)(painter, plot);
}

/// Each round through the hues is paler than the one before.
QColor sectorColor(qsizetype index)
{
    static constexpr std::array hues { Color::systemBlue, Color::systemGreen, Color::systemOrange, Color::systemPurple,
                                       Color::systemRed,  Color::systemTeal,  Color::systemYellow, Color::systemPink };
    static constexpr std::array strengths { 1.0, 0.6, 0.3 };
    return hues[index % hues.size()].withAlpha(strengths[index / hues.size() % strengths.size()]);
}

void drawLegend(QPainter &painter, const QRectF &bounds, const QStringList &labels, int columnWidth)
{
    const qsizetype perColumn = int(bounds.height()) / textLine;
    const qsizetype room = perColumn * qRound(bounds.width() / columnWidth);
    const double top = bounds.center().y() - double(std::min(labels.size(), perColumn) * textLine) / 2;
    for (qsizetype index = 0; index < std::min(labels.size(), room); ++index) {
        const QRectF place(bounds.left() + double(index / perColumn * columnWidth) + 16,
                           top + double(index % perColumn * textLine), columnWidth - 16 - Metric::gap, textLine);
        if (index == room - 1 && labels.size() > room) {
            return drawLabel(painter, place, Qt::AlignLeft, groupedDigits(labels.size() - index) + " more",
                             Color::tertiaryLabel);
        }
        painter.setPen(Qt::NoPen);
        painter.setBrush(sectorColor(index));
        painter.drawEllipse(QPointF(place.left() - 10, place.center().y()), 4, 4);
        drawLabel(painter, place, Qt::AlignLeft, labels[index], Color::secondaryLabel);
    }
}

void drawPie(QPainter &painter, const QRectF &bounds, const QList<ChartPoint> &points)
{
    QStringList labels;
    long double total = 0;
    for (const ChartPoint &point : points) {
        labels.append(point.label);
        total += point.value;
    }
    labels.removeDuplicates();

    const double diameter = std::min(bounds.height(), bounds.width() / 2);
    const double legendRoom = bounds.width() - diameter - Metric::sectionGap;
    const int columnWidth
        = std::min(std::max(widthOfLabels(painter, points), narrowestLabel) + 16 + Metric::gap, int(legendRoom));
    const double neededColumns = std::ceil(double(labels.size()) / (int(bounds.height()) / textLine));
    const double legendWidth
        = std::max(1.0, std::min(neededColumns, std::floor(legendRoom / columnWidth))) * columnWidth;
    const QRectF ring(bounds.left() + std::max(0.0, legendRoom - legendWidth) / 2, bounds.center().y() - diameter / 2,
                      diameter, diameter);
    const double thickness = diameter / 2 * (1 - holeShare);
    const QRectF hole = ring.adjusted(thickness, thickness, -thickness, -thickness);

    double angle = 90;
    for (const ChartPoint &point : points) {
        const double sweep = double(point.value / total) * -360;
        QPainterPath sector;
        sector.arcMoveTo(ring, angle);
        sector.arcTo(ring, angle, sweep);
        sector.arcTo(hole, angle + sweep, -sweep);
        painter.fillPath(sector, sectorColor(labels.indexOf(point.label)));
        angle += sweep;
    }
    drawLegend(painter, { ring.right() + Metric::sectionGap, bounds.top(), legendWidth, bounds.height() }, labels,
               columnWidth);
}

}

NotebookChartView::NotebookChartView(const ChartConfig &config, const CellResult &result, QWidget *parent)
    : QWidget(parent),
      m_config(config),
      m_points(config.points(result))
{
    // The query may have been changed since the chart was chosen.
    for (const QString &column : { config.xColumn, config.yColumn }) {
        if (!result.columns.contains(column))
            m_emptyNote = QString("The result has no column “%1”").arg(column);
    }
    if (!m_points.isEmpty() && !holdsNumbers(result, int(result.columns.indexOf(config.yColumn)))) {
        m_points.clear();
        m_emptyNote = QString("The column “%1” holds no numbers").arg(config.yColumn);
    }
    QStringList notes;
    if (const qsizetype rowCount = result.rows->count(); !m_points.isEmpty() && m_points.size() < rowCount)
        notes << QString("First %1 of %2 rows").arg(groupedDigits(m_points.size()), groupedDigits(rowCount));
    if (m_points.removeIf([](const ChartPoint &point) { return std::isinf(point.value); }) > 0)
        notes << "Without infinite values";
    if (config.type == ChartType::pie) {
        if (std::ranges::any_of(m_points, [](const ChartPoint &point) { return point.value < 0; }))
            notes << "Without values below 0";
        m_points.removeIf([](const ChartPoint &point) { return !(point.value > 0); });
    }
    m_limitNote = notes.join(" · ");
    setAccessibleDescription(m_points.isEmpty() ? m_emptyNote : m_limitNote);
    setFixedHeight(chartHeight + 2 * Metric::gap);
    setAccessibleName(QString("Chart of %1 by %2").arg(config.yColumn, config.xColumn));
}

void NotebookChartView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF bounds = rect().adjusted(Metric::gap, Metric::gap, -Metric::gap, -Metric::gap);
    painter.setFont(Font::captionMedium());
    const QRectF title(bounds.left(), bounds.top(), bounds.width(), textLine);
    const double noteWidth = std::min<double>(painter.fontMetrics().horizontalAdvance(m_limitNote), title.width() / 2);
    drawLabel(painter, title, Qt::AlignRight, m_limitNote, Color::tertiaryLabel);
    drawLabel(painter, title.adjusted(0, 0, -noteWidth, 0),
              m_config.type == ChartType::pie ? Qt::AlignHCenter : Qt::AlignLeft, m_config.yColumn,
              Color::secondaryLabel);
    drawLabel(painter, { bounds.left(), bounds.bottom() - textLine, bounds.width(), textLine }, Qt::AlignHCenter,
              m_config.xColumn, Color::secondaryLabel);

    painter.setFont(Font::caption());
    const QRectF drawing = bounds.adjusted(0, textLine, 0, -textLine);
    if (drawing.width() < narrowestLabel)
        return;
    if (m_points.isEmpty())
        drawLabel(painter, drawing, Qt::AlignHCenter, m_emptyNote, Color::tertiaryLabel);
    else if (m_config.type == ChartType::pie)
        drawPie(painter, drawing, m_points);
    else
        drawOnAxes(painter, drawing, m_config.type, m_points);
}
