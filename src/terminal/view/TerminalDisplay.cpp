#include "terminal/view/TerminalDisplay.h"

#include "model/UserSettings.h"
#include "terminal/view/TerminalPainter.h"
#include "ui/accessibility/AccessibleContent.h"

#include <QGuiApplication>
#include <QPaintEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

namespace {

constexpr QMargins padding(8, 4, 0, 4);
constexpr qint64 frameMilliseconds = 16;

}

TerminalDisplay::TerminalDisplay(TerminalEmulator &emulator) : m_emulator(emulator)
{
    describeForReaders(this,
                       { .role = QAccessible::Terminal,
                         .partCount = [this] { return int(m_rows.size()); },
                         .part = [this](int row) { return partAt(row); } });
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // or its coming would change the number of columns
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);

    m_frameTimer.setSingleShot(true);
    m_sinceFrame.start();
    connect(&m_frameTimer, &QTimer::timeout, this, &TerminalDisplay::catchUp);
    connect(&emulator, &TerminalEmulator::changed, this, &TerminalDisplay::scheduleFrame);
    connect(&emulator, &TerminalEmulator::rearranged, this, [this] {
        select({});
        scrollToEnd();
    });
    settings().observe(UserSettings::editorFontSize, this, [this] {
        m_font = TerminalFont();
        fitEmulator();
        viewport()->update();
    });
    catchUp();
}

AccessiblePart TerminalDisplay::partAt(int row) const
{
    QString text;
    for (const TerminalCell &cell : m_rows[row].cells)
        cell.appendTo(text);
    const qint64 line = m_topLine + row;
    return {
        .name = text, .place = areaOf(line), .role = QAccessible::StaticText, .isSelected = line == m_cursor.line
    };
}

void TerminalDisplay::select(const TerminalSelection &selection)
{
    catchUp(); // earlier changes are no reason to drop it
    m_selection = selection;
    viewport()->update();
}

void TerminalDisplay::showComposition(const QString &text)
{
    m_composition = text;
    updateLine(m_cursor.line);
}

void TerminalDisplay::scrollToEnd()
{
    if (std::exchange(m_heldTopLine, std::nullopt))
        catchUp();
}

void TerminalDisplay::scheduleFrame()
{
    if (!m_frameTimer.isActive())
        m_frameTimer.start(int(std::max<qint64>(0, frameMilliseconds - m_sinceFrame.elapsed())));
}

void TerminalDisplay::catchUp()
{
    const QScopedValueRollback catchingUp(m_isCatchingUp, true);
    m_sinceFrame.restart();
    const TerminalScreen &screen = m_emulator.screen();
    m_firstLine = screen.firstLine();
    updateLine(m_cursor.line); // before the lines move
    if (std::exchange(m_topLine, topLine()) != topLine() && !m_selection.isEmpty())
        viewport()->update();
    copyRowsInSight();
    verticalScrollBar()->setRange(0, int(screen.topLine() - m_firstLine));
    verticalScrollBar()->setPageStep(screen.rows() - 1);
    verticalScrollBar()->setValue(int(m_topLine - m_firstLine));

    const auto [first, last] = m_emulator.takeChangedLines();
    if (!m_selection.isEmpty() && first <= m_selection.end.line && last >= m_selection.start.line) {
        m_selection = {};
        viewport()->update();
    }

    const TerminalPosition before = std::exchange(m_cursor, m_emulator.cursor());
    updateLine(m_cursor.line);
    if (before != m_cursor && hasFocus())
        QGuiApplication::inputMethod()->update(Qt::ImCursorRectangle);
}

void TerminalDisplay::copyRowsInSight()
{
    const TerminalScreen &screen = m_emulator.screen();
    m_rows.resize(screen.rows());
    for (qint64 line = m_topLine; TerminalLine & row : m_rows) {
        if (row.cells != screen.line(line).cells) {
            row = screen.line(line);
            updateLine(line);
        }
        ++line;
    }
}

void TerminalDisplay::updateLine(qint64 line)
{
    if (isInSight(line))
        viewport()->update(areaOf(line));
}

QRect TerminalDisplay::areaOf(qint64 line) const
{
    return { 0, cornerOf({ line, 0 }).y(), viewport()->width(), cellSize().height() };
}

void TerminalDisplay::scrollContentsBy(int, int)
{
    if (m_isCatchingUp)
        return;
    const QScrollBar *bar = verticalScrollBar();
    m_heldTopLine = bar->value() < bar->maximum() ? std::optional(m_firstLine + bar->value()) : std::nullopt;
    catchUp();
}

qint64 TerminalDisplay::topLine() const
{
    const TerminalScreen &screen = m_emulator.screen();
    return std::clamp(m_heldTopLine.value_or(screen.topLine()), screen.firstLine(), screen.topLine());
}

QPoint TerminalDisplay::cornerOf(TerminalPosition position) const
{
    const int row = int(std::clamp<qint64>(position.line - m_topLine, -1, m_emulator.screen().rows() + 1));
    return { padding.left() + position.column * cellSize().width(), padding.top() + row * cellSize().height() };
}

QPoint TerminalDisplay::cellAt(QPoint point) const
{
    const TerminalScreen &screen = m_emulator.screen();
    return { std::clamp((point.x() - padding.left()) / cellSize().width(), 0, screen.columns() - 1),
             std::clamp((point.y() - padding.top()) / cellSize().height(), 0, screen.rows() - 1) };
}

TerminalPosition TerminalDisplay::positionAt(QPoint point) const
{
    return { m_topLine + cellAt(point).y(),
             std::clamp((point.x() - padding.left()) / cellSize().width(), 0, m_emulator.screen().columns()) };
}

void TerminalDisplay::resizeEvent(QResizeEvent *) { fitEmulator(); }

void TerminalDisplay::fitEmulator()
{
    const QSize room = viewport()->size().shrunkBy(padding);
    const QSize size(room.width() / cellSize().width(), room.height() / cellSize().height());
    if (size.expandedTo(TerminalEmulator::smallestSize) == size) // a pane that is folded away keeps its size
        m_emulator.resize(size);
}

void TerminalDisplay::paintEvent(QPaintEvent *event)
{
    QPainter painter(viewport());
    painter.fillRect(event->rect(), QColor(TerminalColors().background));
    TerminalPainter cells(painter, m_font);
    const TerminalScreen &screen = m_emulator.screen();
    const auto &[start, end] = m_selection;
    for (qint64 line = m_topLine; isInSight(line); ++line) {
        if (!event->region().intersects(areaOf(line)))
            continue;
        const bool isSelected = line >= start.line && line <= end.line;
        cells.drawLine(m_rows[line - m_topLine], cornerOf({ line, 0 }), line == start.line ? start.column : 0,
                       !isSelected            ? 0
                           : line == end.line ? end.column
                                              : screen.columns());
    }

    if (!isInSight(m_cursor.line))
        return;
    if (!m_composition.isEmpty())
        cells.drawComposition(m_composition, cornerOf(m_cursor));
    else if (m_emulator.isCursorVisible())
        cells.drawCursor(m_rows[m_cursor.line - m_topLine].cell(m_cursor.column), cornerOf(m_cursor),
                         m_emulator.cursorShape(), hasFocus());
}
