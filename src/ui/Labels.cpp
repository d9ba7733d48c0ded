#include "ui/Labels.h"

#include "ui/look/Symbols.h"

#include <QHelpEvent>
#include <QPainter>
#include <QPushButton>
#include <QTextDocument>
#include <QToolButton>
#include <QToolTip>
#include <ranges>

using namespace DesignTokens;

Label::Label(const QString &text, const QFont &font, DynamicColor color, QWidget *parent)
    : QLabel(parent),
      m_color(color)
{
    setTextFormat(Qt::PlainText);
    setForegroundRole(QPalette::WindowText); // inside a button it would take the button's
    setFont(font);
    setText(text);
    applyColor();
}

void Label::setColor(DynamicColor color)
{
    m_color = color;
    applyColor();
}

void Label::changeEvent(QEvent *event)
{
    QLabel::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        applyColor();
}

void Label::applyColor()
{
    QPalette colors;
    for (const auto role : { QPalette::WindowText, QPalette::Text }) {
        colors.setColor(role, m_color);
        colors.setColor(QPalette::Disabled, role, Color::quaternaryLabel);
    }
    setPalette(colors);
}

QString ElidedLabel::oneLine() const
{
    constexpr int moreThanAnyScreenShows = 2000;
    QStringList lines = text().left(moreThanAnyScreenShows).split('\n');
    for (QString &line : lines | std::views::drop(1))
        line = line.trimmed(); // its indentation would be a gap
    return lines.join(' ').replace('\r', ' ').replace('\t', ' ');
}

QSize ElidedLabel::sizeHint() const
{
    return QSize(fontMetrics().horizontalAdvance(oneLine()) + 1, fontMetrics().height()).grownBy(contentsMargins());
}

bool ElidedLabel::event(QEvent *event)
{
    if (event->type() != QEvent::ToolTip || !toolTip().isEmpty() || sizeHint().width() <= width())
        return Label::event(event);
    QToolTip::showText(static_cast<QHelpEvent *>(event)->globalPos(), plainToolTip(oneLine()), this);
    return true;
}

void ElidedLabel::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::WindowText));
    painter.drawText(contentsRect(), int(alignment()),
                     fontMetrics().elidedText(oneLine(), m_mode, contentsRect().width()));
}

QToolButton *makeSymbolButton(const QString &symbolName, const QString &toolTip, int size, int symbolSize)
{
    auto *button = new QToolButton;
    button->setIcon(symbol(symbolName));
    button->setIconSize({ symbolSize, symbolSize });
    button->setFixedSize(size, size);
    button->setToolTip(toolTip);
    button->setAccessibleName(toolTip);
    return button;
}

QPushButton *makeSmallButton(const QString &title)
{
    auto *button = new QPushButton(title);
    button->setProperty("small", true);
    return button;
}

QString excerpt(const QString &text, int mostCharacters, int mostLines)
{
    const QString shown = text.left(mostCharacters).section('\n', 0, mostLines - 1);
    return shown.size() < text.size() ? shown + "…" : shown;
}

QString errorExcerpt(const QString &message)
{
    constexpr int mostCharacters = 1500;
    constexpr int mostLines = 12;
    return excerpt(message.trimmed(), mostCharacters, mostLines);
}

QString plainToolTip(const QString &text)
{
    constexpr int mostOnALine = 100; // Qt wraps only markup
    if (text.size() <= mostOnALine && !Qt::mightBeRichText(text))
        return text;
    return "<p style='white-space: pre-wrap'>" + text.toHtmlEscaped() + "</p>";
}
