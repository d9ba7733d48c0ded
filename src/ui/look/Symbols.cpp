#include "ui/look/Symbols.h"

#include <QFile>
#include <QHash>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QSvgRenderer>

using namespace DesignTokens;

namespace {

/// The drawing of a symbol: `shape` is painted, `hole` is cut out of it. Both are SVG texts in black.
struct Drawing {
    QByteArray shape;
    QByteArray hole;
};

Drawing readDrawing(const QString &name)
{
    const auto read = [&name](const char *suffix) {
        QFile file(QStringLiteral(":/symbols/") + name + QLatin1String(suffix));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    QByteArray svg = read(".svg");
    if (!svg.isEmpty())
        return { svg, {} };
    svg = read(".solid.svg");
    if (!svg.isEmpty())
        return { svg.replace("fill=\"none\"", "fill=\"currentColor\""), {} };
    svg = read(".bold.svg");
    if (!svg.isEmpty())
        return { svg.replace("stroke-width=\"2\"", "stroke-width=\"4\""), {} };
    svg = read(".cut.svg");
    if (svg.isEmpty()) {
        qWarning("There is no symbol named %s", qUtf8Printable(name));
        return {};
    }
    const qsizetype header = svg.indexOf('>', svg.indexOf("<svg")) + 1;
    // The outline is the first shape that is closed; in a drawing without one, the first of all.
    static const QRegularExpression closedShape(R"(<circle|<path d="[^"]*[zZ]")");
    const qsizetype start = std::max(header, QString::fromLatin1(svg).indexOf(closedShape));
    const qsizetype length = svg.indexOf("/>", start) + 2 - start;
    return { svg.left(header).replace("fill=\"none\"", "fill=\"currentColor\"") + svg.mid(start, length) + "</svg>",
             svg.left(start) + svg.mid(start + length) };
}

Drawing drawingOf(const QString &name)
{
    static QHash<QString, Drawing> drawings;
    if (!drawings.contains(name))
        drawings.insert(name, readDrawing(name));
    return drawings.value(name);
}

/// Where assertions are on, a mistyped name ends the program, also when its symbol is never painted.
QString checkedName(QString name)
{
    Q_ASSERT_X(!drawingOf(name).shape.isEmpty(), "symbols.txt lacks", qUtf8Printable(name));
    return name;
}

QPixmap render(const QString &name, const QColor &color, int size, qreal scale)
{
    const QString key
        = QStringLiteral("symbol/%1/%2/%3/%4").arg(name, color.name(QColor::HexArgb)).arg(size).arg(scale);
    QPixmap pixmap;
    if (QPixmapCache::find(key, &pixmap))
        return pixmap;

    const Drawing drawing = drawingOf(checkedName(name));
    const int pixels = qRound(size * scale);
    pixmap = QPixmap(pixels, pixels);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    const QRectF area(0, 0, pixels, pixels);
    QByteArray shape = drawing.shape;
    if (size > 20 && drawing.hole.isEmpty())
        shape.replace("stroke-width=\"2\"", "stroke-width=\"1.25\""); // large symbols have light lines
    QSvgRenderer(shape).render(&painter, area);
    if (!drawing.hole.isEmpty()) {
        painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
        QSvgRenderer(drawing.hole).render(&painter, area);
    }
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(area, color);
    painter.end();
    pixmap.setDevicePixelRatio(scale);
    QPixmapCache::insert(key, pixmap);
    return pixmap;
}

class SymbolEngine final : public QIconEngine {
public:
    SymbolEngine(QString name, DynamicColor color) : m_name(checkedName(std::move(name))), m_color(color) { }

    void paint(QPainter *painter, const QRect &rect, QIcon::Mode mode, QIcon::State) override
    {
        drawSymbol(*painter, rect, m_name, color(mode), qMin(rect.width(), rect.height()));
    }
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        return scaledPixmap(size, mode, state, 1);
    }
    QPixmap scaledPixmap(const QSize &size, QIcon::Mode mode, QIcon::State, qreal scale) override
    {
        return render(m_name, color(mode), qRound(qMin(size.width(), size.height()) / scale), scale);
    }
    QIconEngine *clone() const override { return new SymbolEngine(*this); }

private:
    QColor color(QIcon::Mode mode) const { return mode == QIcon::Disabled ? Color::quaternaryLabel : m_color; }

    QString m_name;
    DynamicColor m_color;
};

}

QIcon symbol(const QString &name, DynamicColor color) { return QIcon(new SymbolEngine(name, color)); }

void drawSymbol(QPainter &painter, const QRect &rect, const QString &name, const QColor &color, int size)
{
    const QPixmap pixmap = render(name, color, size, painter.device()->devicePixelRatioF());
    painter.drawPixmap(rect.x() + (rect.width() - size) / 2, rect.y() + (rect.height() - size) / 2, pixmap);
}

SymbolView::SymbolView(QString name, DynamicColor color, int size, QWidget *parent)
    : QWidget(parent),
      m_name(checkedName(std::move(name))),
      m_color(color)
{
    setFixedSize(size, size);
}

void SymbolView::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    drawSymbol(painter, rect(), m_name, m_color, width());
}
