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
    // The title holds the figures, the subtitle what to do: neither must be cut off.
    const QFontMetrics titleFont(Font::smallMedium()), subtitleFont(Font::caption());
    const int aroundLine = aroundTexts.left() + aroundTexts.right();
    const int wanted
        = std::max(titleFont.horizontalAdvance(title), subtitleFont.horizontalAdvance(subtitle)) + 1 + aroundLine;
    const int width
        = std::max(cardSize.width(), std::min({ wanted, widestCard, parent->width() - 2 * Look::shadowExtent }));
    const int lineWidth = width - aroundLine;
    const QString onOneLine = QString(subtitle).replace('\n', ' ');
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    m_subtitle.setTextFormat(Qt::PlainText);
    m_subtitle.setTextOption(wrapping);
    m_subtitle.setTextWidth(lineWidth);
    m_subtitle.setText(subtitleFont.elidedText(onOneLine, Qt::ElideRight, 3 * lineWidth));
    m_subtitle.prepare({}, Font::caption());
    const int furtherLines = std::max(0, qCeil(m_subtitle.size().height()) - subtitleFont.height());
    setFixedSize(QSize(width, cardSize.height() + furtherLines).grownBy(shadow));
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

    QRect line = card.marginsRemoved(aroundTexts);
    if (!m_subtitle.text().isEmpty()) {
        line.setHeight(line.height() - qCeil(m_subtitle.size().height()));
        painter.setFont(Font::caption());
        painter.setPen(Color::secondaryLabel);
        painter.drawStaticText(line.left(), line.bottom() + 1, m_subtitle);
    }
    painter.setFont(Font::smallMedium());
    painter.setPen(Color::label);
    painter.drawText(line, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(accessibleName(), Qt::ElideRight, line.width()));
}
