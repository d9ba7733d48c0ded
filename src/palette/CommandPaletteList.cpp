#include "palette/CommandPaletteList.h"

#include "ui/look/Look.h"
#include "ui/look/Symbols.h"
#include "ui/TextRun.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

using namespace DesignTokens;

static constexpr int sideMargin = 16;

static QString numberKeyText(int position)
{
    if (position >= CommandPaletteList::numberedRows)
        return {};
    return QKeySequence(Qt::CTRL | Qt::Key(Qt::Key_1 + position)).toString(QKeySequence::NativeText);
}

CommandPaletteList::CommandPaletteList(const CommandPaletteController &controller) : m_controller(controller)
{
    describeForReaders(this,
                       { .role = QAccessible::List,
                         .partCount = [this] { return m_controller.count(); },
                         .part = [this](int position) { return partAt(position); },
                         .pressPart = [this](int position) { emit clicked(position); } });
    setAccessibleName("Results");
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    viewport()->setAutoFillBackground(false);
    // Else each key would repaint what the panel covers.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    verticalScrollBar()->setSingleStep(rowHeight / 2);
}

void CommandPaletteList::reload()
{
    m_lines.clear();
    m_contentHeight = 0;
    for (const auto &[category, positions] : m_controller.sections()) {
        m_lines.push_back({ m_contentHeight, std::nullopt, category });
        m_contentHeight += headerHeight;
        for (const int position : positions) {
            m_lines.push_back({ m_contentHeight, position, category });
            m_contentHeight += rowHeight;
        }
    }
    showSelection();
}

void CommandPaletteList::showSelection()
{
    const int visibleHeight = viewport()->height();
    verticalScrollBar()->setRange(0, m_contentHeight - std::min(m_contentHeight, visibleHeight));
    verticalScrollBar()->setPageStep(visibleHeight);
    const auto line = std::ranges::find(m_lines, std::optional(m_controller.selectedIndex()), &Line::position);
    if (line != m_lines.end())
        verticalScrollBar()->setValue(line->top + (rowHeight - visibleHeight) / 2);
    viewport()->update();
}

void CommandPaletteList::resizeEvent(QResizeEvent *) { showSelection(); }

std::span<const CommandPaletteList::Line> CommandPaletteList::linesInSight() const
{
    const int top = verticalScrollBar()->value();
    return { std::ranges::upper_bound(m_lines, top - rowHeight, {}, &Line::top),
             std::ranges::lower_bound(m_lines, top + viewport()->height(), {}, &Line::top) };
}

QRect CommandPaletteList::rectOf(const Line &line) const
{
    return { 0, line.top - verticalScrollBar()->value(), viewport()->width(),
             line.position ? rowHeight : headerHeight };
}

AccessiblePart CommandPaletteList::partAt(int position) const
{
    const CommandPaletteItem &item = m_controller.itemAt(position);
    const auto line = std::ranges::find(m_lines, std::optional(position), &Line::position);
    QStringList details { item.subtitle, item.shortcut };
    details.removeAll({});
    return { .name = item.title,
             .description = details.join(", "),
             .place = line == m_lines.end() ? QRect() : rectOf(*line),
             .isSelected = position == m_controller.selectedIndex() };
}

void CommandPaletteList::mouseReleaseEvent(QMouseEvent *event)
{
    for (const Line &line : linesInSight()) {
        if (event->button() == Qt::LeftButton && line.position && rectOf(line).contains(event->pos()))
            return emit clicked(*line.position);
    }
}

void CommandPaletteList::paintEvent(QPaintEvent *)
{
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), Color::popoverBackground);
    const QString &search = m_controller.searchText();
    for (const Line &line : linesInSight()) {
        if (line.position) {
            paintRow(painter, rectOf(line), *line.position);
        } else {
            QRect room = rectOf(line).adjusted(sideMargin, 4, -sideMargin, 0);
            drawRun(painter, room, search.isEmpty() ? "RECENT" : rawValue(line.category).toUpper(),
                    Font::footnoteSemibold(), Color::tertiaryLabel);
        }
    }
    if (m_controller.count() == 0 && !search.isEmpty()) {
        const QRect room = viewport()->rect().adjusted(sideMargin, 0, -sideMargin, 0);
        painter.setFont(Font::body());
        painter.setPen(Color::secondaryLabel);
        painter.drawText(
            room, Qt::AlignCenter,
            painter.fontMetrics().elidedText("No results for \"" + search + '"', Qt::ElideMiddle, room.width()));
    }
}

void CommandPaletteList::paintRow(QPainter &painter, const QRect &rect, int position) const
{
    const CommandPaletteItem &item = m_controller.itemAt(position);
    const bool isSelected = position == m_controller.selectedIndex();
    if (isSelected) {
        Look::drawPanel(painter, rect.adjusted(Metric::gap, 0, -Metric::gap, 0), Color::selection, Color::clear,
                        Metric::controlRadius);
    }
    QRect room = rect.adjusted(sideMargin, 0, -sideMargin, 0);
    drawSymbol(painter, { room.topLeft(), QSize(20, rowHeight) }, item.iconName,
               isSelected ? Color::accent : Color::secondaryLabel);
    room.setLeft(room.left() + 20 + Metric::gap);
    drawTrailingRun(painter, room, item.shortcut.isEmpty() ? numberKeyText(position) : item.shortcut,
                    Font::monospaced(10, QFont::Medium),
                    item.shortcut.isEmpty() ? Color::tertiaryLabel : Color::secondaryLabel);

    QRect titleRoom(room.left(), room.top() + 4, room.width(), 19);
    QRect subtitleRoom(room.left(), titleRoom.bottom() + 1, room.width(), 15);
    drawRun(painter, titleRoom, item.title, Font::bodyLarge(), Color::label);
    drawRun(painter, subtitleRoom, item.subtitle, Font::caption(), Color::secondaryLabel);
}
