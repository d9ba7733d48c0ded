#include "ui/feedback/ToastView.h"

#include "ui/look/Look.h"
#include "ui/look/Symbols.h"

#include <QPainter>
#include <QTimer>

using namespace DesignTokens;

static constexpr QMargins shadow(Look::shadowExtent, Look::shadowExtent, Look::shadowExtent, Look::shadowExtent);
static constexpr QMargins aroundTexts(12 + Metric::icon + Metric::gap, 4, 12, 4);
static constexpr int widestCard = 480;

static void animate(QVariantAnimation &animation, const QVariant &from, const QVariant &to, int milliseconds)
{
    {
        const QSignalBlocker whileHalfSet(animation);
        animation.stop();
        animation.setStartValue(from);
        animation.setEndValue(to);
        animation.setDuration(milliseconds);
    }
    animation.start();
}

ToastView::ToastView(const QString &title, const QString &subtitle, ToastStyle style, QWidget *parent)
    : QWidget(parent),
      m_style(style)
{
    setAccessibleName(title);
    setAccessibleDescription(subtitle);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    // The title holds the figures, which must not be cut off.
    const int wanted
        = QFontMetrics(Font::smallMedium()).horizontalAdvance(title) + 1 + aroundTexts.left() + aroundTexts.right();
    const int width = std::min({ wanted, widestCard, parent->width() - 2 * Look::shadowExtent });
    setFixedSize(cardSize.expandedTo({ width, 0 }).grownBy(shadow));
    connect(&m_glide, &QVariantAnimation::valueChanged, this, [this](const QVariant &top) { move(x(), top.toInt()); });
    connect(&m_fade, &QVariantAnimation::valueChanged, this, [this](const QVariant &opacity) {
        m_opacity = opacity.toDouble();
        update();
    });
}

void ToastView::present(std::chrono::milliseconds duration)
{
    show();
    raise();
    animate(m_fade, m_opacity, 1.0, 250);
    QTimer::singleShot(duration, this, &ToastView::dismiss);
}

void ToastView::dismiss()
{
    if (std::exchange(m_isDismissed, true))
        return;
    animate(m_fade, m_opacity, 0.0, 200);
    connect(&m_fade, &QVariantAnimation::finished, this, [this] {
        emit dismissed();
        deleteLater();
    });
}

void ToastView::glideTo(int top) { animate(m_glide, y(), top, 200); }

void ToastView::paintEvent(QPaintEvent *)
{
    constexpr int radius = 8;
    const QRect card = rect().marginsRemoved(shadow);
    QPainter painter(this);
    painter.setOpacity(m_opacity);
    Look::drawShadow(painter, card, radius);
    Look::drawPanel(painter, card, Color::popoverBackground, Color::panelBorder, radius);

    const auto [symbolName, color] = std::array {
        std::pair("checkmark.circle.fill", Color::systemGreen),
        std::pair("info.circle.fill", Color::accent),
        std::pair("exclamationmark.triangle.fill", Color::warning),
    }.at(size_t(m_style));
    drawSymbol(painter, { card.left() + 12, card.top(), Metric::icon, card.height() }, symbolName, color);

    const auto drawLine = [&painter](const QString &text, const QFont &font, const QColor &color, const QRect &line) {
        painter.setFont(font);
        painter.setPen(color);
        painter.drawText(line, Qt::AlignVCenter | Qt::TextSingleLine,
                         painter.fontMetrics().elidedText(text, Qt::ElideRight, line.width()));
    };
    const QRect texts = card.marginsRemoved(aroundTexts);
    const int half = accessibleDescription().isEmpty() ? 0 : texts.height() / 2;
    drawLine(accessibleName(), Font::smallMedium(), Color::label, texts.adjusted(0, 0, 0, -half));
    drawLine(accessibleDescription(), Font::caption(), Color::secondaryLabel, texts.adjusted(0, half, 0, 0));
}
