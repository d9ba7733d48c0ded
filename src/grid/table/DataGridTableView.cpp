/*
 * Shows a result as a table of whole rows and paints each frame itself. A paint runs from the rows
 * in the exposed area through paintRow, which lays the tints and hands over the texts, to one
 * finish that brings the texts out. Mouse and key handling go through selectionCommand and
 * setSelection; selectionChanged then keeps the cursor inside the selection and reports its row. A
 * position counts rows as they are shown, and the model's order turns it into a row of the result,
 * by which deletions, edits and unsaved rows are kept.
 */
#include "grid/table/DataGridTableView.h"

#include "grid/DataGridModel.h"
#include "grid/search/GridSearch.h"
#include "grid/table/TypedHeaderView.h"
#include "ui/Commands.h"

#include <QKeyEvent>
#include <QPainter>

using namespace DesignTokens;

DataGridTableView::DataGridTableView(DataGridModel *model, const GridSearch *search, QWidget *parent)
    : QTableView(parent),
      m_model(model),
      m_search(search),
      m_header(new TypedHeaderView(this)),
      m_textPainter(Font::monospaced(model->gridSettings().fontSize))
{
    setAccessibleName("Query results");
    setFrameShape(NoFrame);
    // The header is in place before the model, so that setModel passes the model on to it; its
    // titles are read from there.
    setHorizontalHeader(m_header);
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    verticalHeader()->setDefaultSectionSize(model->gridSettings().rowHeight());
    setModel(model);
    setSelectionBehavior(SelectRows);
    setEditTriggers(NoEditTriggers);
    setTabKeyNavigation(false);
    setVerticalScrollMode(ScrollPerItem);
    setHorizontalScrollMode(ScrollPerPixel);
    // paintEvent fills its whole area before anything else, so Qt need not clear it. A part left
    // unfilled would keep its old pixels.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);

    const auto repaint = [this] { viewport()->update(); };
    connect(model, &DataGridModel::contentChanged, this, repaint);
    connect(model, &DataGridModel::needsRepaint, this, repaint);
    connect(search, &GridSearch::changed, this, repaint);
    // A step of the search moves the cursor too, so Return and copy then mean the cell that was
    // found.
    connect(search, &GridSearch::steppedTo, this,
            [this](int position, int column) { showCell(m_model->index(position, column)); });
    m_header->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_header, &QWidget::customContextMenuRequested, this,
            [this](const QPoint &place) { emit menuRequested({}, m_header->mapToGlobal(place)); });
    connect(&settings(), &Settings::changed, this, &DataGridTableView::followSettings);

    handleCommand(this, Command::selectAll, [this] { selectAll(); });
    handleCommand(
        this, Command::copy, [this] { emit copyRequested(currentIndex()); },
        [this] { return currentIndex().isValid(); });
}

// Equal settings end it at once, which keeps widths that were dragged by hand. The text painter is
// replaced before fitColumns, which measures with it.
void DataGridTableView::followSettings()
{
    const GridSettings current;
    if (current == m_model->gridSettings())
        return;
    // Compared before the model takes the new settings; afterwards both sizes would be the same.
    const bool hasOtherFont = current.fontSize != m_model->gridSettings().fontSize;
    m_model->setGridSettings(current);
    m_textPainter = CellTextPainter(Font::monospaced(current.fontSize));
    verticalHeader()->setDefaultSectionSize(current.rowHeight());
    if (hasOtherFont)
        fitColumns();
}

int DataGridTableView::sizeHintForColumn(int column) const
{
    constexpr int sampledRows = 50, sampledCharacters = 50, padding = 20, narrowest = 80, widest = 300;
    int width = narrowest;
    // The width only grows, as it is also the lower bound of the clamp: a text of 123.4 gives 124
    // + 20 = 144, and a shorter one after it leaves 144. At 300 the loop ends, since no further
    // row could change the result.
    for (int row = 0; row < std::min(sampledRows, m_model->rowCount()) && width < widest; ++row) {
        const qreal text = m_textPainter.widthOf(m_model->sample(row, column).left(sampledCharacters));
        width = std::clamp(qCeil(text) + padding, width, widest);
    }
    // The limit of 300 holds for the texts alone; a long title may ask for more, and fitColumns
    // cuts that to the header's maximum.
    return std::max(width, m_header->widthOfTitle(column));
}

void DataGridTableView::fitColumns()
{
    for (int column = 0; column < m_model->columnCount(); ++column)
        setColumnWidth(column, std::min(sizeHintForColumn(column), m_header->maximumSectionSize()));
}

void DataGridTableView::resetColumnWidths()
{
    for (int column = 0; column < m_model->columnCount(); ++column)
        setColumnWidth(column, 120);
}

void DataGridTableView::showCell(const QModelIndex &index)
{
    // If the cell is current already, this reports no change of the cursor and the view would stay
    // where it is, hence the scroll of its own below.
    selectionModel()->setCurrentIndex(index, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    scrollTo(index);
}

void DataGridTableView::setUnsavedRows(const QList<qsizetype> &rows)
{
    // Stores the new list and compares the old one with it in one step, so an equal list costs no
    // repaint.
    if (std::exchange(m_unsavedRows, rows) != rows)
        viewport()->update();
}

// "Delete Row" and the row beside the table go by the selection, and people by the cursor. So where the cursor is, the
// selection is: Ctrl with a key or the right button does not leave it behind, and a click below the rows takes nothing.
QItemSelectionModel::SelectionFlags DataGridTableView::selectionCommand(const QModelIndex &index,
                                                                        const QEvent *event) const
{
    if (!index.isValid())
        return QItemSelectionModel::NoUpdate;
    const auto command = QTableView::selectionCommand(index, event);
    const bool isKey = event && event->type() == QEvent::KeyPress;
    const bool isPress = event && event->type() == QEvent::MouseButtonPress;
    // The inherited answer stands unless it would leave the selection behind. A press on a row
    // that is selected already keeps NoUpdate, so a right click inside several selected rows does
    // not reduce them to one.
    if (command != QItemSelectionModel::NoUpdate || !(isKey || (isPress && !selectionModel()->isSelected(index))))
        return command;
    // The cast holds because isKey is tested first. Shift stretches the current range to the new
    // row; without it that row alone is selected.
    const bool extends = isKey && static_cast<const QKeyEvent *>(event)->modifiers() & Qt::ShiftModifier;
    return QItemSelectionModel::Rows
        | (extends ? QItemSelectionModel::SelectCurrent : QItemSelectionModel::ClearAndSelect);
}

// The inherited one makes a range for each column once a column was moved.
void DataGridTableView::setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command)
{
    // The rectangle may run upwards: with row 7 at its top and row 3 at its bottom, the range is
    // still 3 to 7. It spans the columns from first to last, so one range is enough. An end beyond
    // the rows gives -1 and changes nothing.
    const int from = rowAt(rect.top()), to = rowAt(rect.bottom());
    if (from < 0 || to < 0 || m_model->columnCount() == 0)
        return;
    selectionModel()->select(QItemSelection(m_model->index(std::min(from, to), 0),
                                            m_model->index(std::max(from, to), m_model->columnCount() - 1)),
                             command);
}

// The inherited one tells the accessibility service of every single cell, which takes half a minute for a million rows.
void DataGridTableView::selectionChanged(const QItemSelection &, const QItemSelection &)
{
    // The inherited method is not called, so the repaint it would ask for is asked for here.
    viewport()->update();
    const QItemSelection selection = selectionModel()->selection();
    if (selection.isEmpty())
        return;
    if (!selection.contains(currentIndex())) {
        const bool scrolls = hasAutoScroll();
        setAutoScroll(false); // a click may have deselected the row, and nothing moves under the pointer
        // The cursor goes to the top row of the last range and keeps its column, or takes column 0
        // if there was none. NoUpdate leaves the selection alone, so this does not lead back here.
        selectionModel()->setCurrentIndex(m_model->index(selection.last().top(), std::max(currentIndex().column(), 0)),
                                          QItemSelectionModel::NoUpdate);
        setAutoScroll(scrolls);
    }
    emit rowSelected(currentIndex().row());
}

void DataGridTableView::contextMenuEvent(QContextMenuEvent *event)
{
    // A menu opened by key belongs to the cursor's cell, wherever the pointer is, and appears at
    // the middle of that cell.
    if (event->reason() == QContextMenuEvent::Keyboard)
        emit menuRequested(currentIndex(), viewport()->mapToGlobal(visualRect(currentIndex()).center()));
    else
        emit menuRequested(indexAt(event->pos()), event->globalPos());
}

void DataGridTableView::keyPressEvent(QKeyEvent *event)
{
    // Enter on the keypad carries the keypad modifier, which is therefore allowed. With Ctrl,
    // Shift or Alt the key goes on to the inherited handler.
    const bool isReturn = (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        && !(event->modifiers() & ~Qt::KeypadModifier);
    if (currentIndex().isValid() && event->matches(QKeySequence::Copy))
        emit copyRequested(currentIndex());
    else if (currentIndex().isValid() && isReturn)
        emit cellOpened(currentIndex());
    else
        QTableView::keyPressEvent(event);
}

void DataGridTableView::mousePressEvent(QMouseEvent *event)
{
    // The second click of a double click arrives here too when the first one was taken.
    if (event->type() == QEvent::MouseButtonDblClick && m_isPressTaken)
        return;
    const QModelIndex index = indexAt(event->pos());
    const bool isCommandClick = event->button() == Qt::LeftButton && event->modifiers() == Qt::ControlModifier;
    // Decided anew at each press and kept until the next one: moves and the second click look at
    // it, so a click that was taken neither drags a selection nor opens the cell.
    m_isPressTaken = isCommandClick && index.isValid() && takesCommandClick(index);
    if (m_isPressTaken)
        return;
    QTableView::mousePressEvent(event);
    // Each row reaches to the edge, however few columns there are.
    const int row = rowAt(event->pos().y());
    // A plain left click beside the last column hits a row but no cell, and selectionCommand has
    // left the selection alone. Selecting the row here lets selectionChanged bring the cursor
    // along.
    if (!index.isValid() && row >= 0 && event->button() == Qt::LeftButton && !event->modifiers())
        selectionModel()->select(m_model->index(row, 0),
                                 QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}

// Qt takes the second click for a first one if the rows were shown anew since the first.
void DataGridTableView::mouseDoubleClickEvent(QMouseEvent *event)
{
    // Clicks that were taken, other buttons and places without a cell go the inherited way.
    // Otherwise the first click has set the cursor, and its cell is opened.
    if (m_isPressTaken || event->button() != Qt::LeftButton || !indexAt(event->pos()).isValid())
        QTableView::mouseDoubleClickEvent(event);
    else if (currentIndex().isValid())
        emit cellOpened(currentIndex());
}

void DataGridTableView::mouseMoveEvent(QMouseEvent *event)
{
    if (m_isPressTaken)
        return;
    // Kept for comparison: during a drag selectionChanged may have reported the row that the
    // cursor is just leaving, so the new one is reported below.
    const int row = currentIndex().row();
    QTableView::mouseMoveEvent(event);
    // A drag moves the cursor only after it has selected.
    if (currentIndex().row() != row && selectionModel()->isSelected(currentIndex()))
        emit rowSelected(currentIndex().row());
}

void DataGridTableView::scrollContentsBy(int dx, int dy)
{
    QTableView::scrollContentsBy(dx, dy);
    // When columns shrink and pull the view back, shifting the header's pixels leaves its titles over the wrong ones.
    if (dx != 0)
        m_header->viewport()->update();
    if (m_model->rowCount() == 0) // "No rows" stays in the middle
        viewport()->update();
}

void DataGridTableView::paintEvent(QPaintEvent *event)
{
    QPainter painter(viewport());
    const QRect area = event->rect();
    painter.fillRect(area, Color::controlBackground);
    if (m_model->rowCount() == 0 && m_model->columnCount() > 0) {
        painter.setPen(Color::tertiaryLabel);
        painter.drawText(viewport()->rect(), Qt::AlignCenter, "No rows");
    }
    // An area that begins below the last row needs only the ground painted above.
    const int first = rowAt(area.top());
    if (first < 0)
        return;
    // No row at the lower edge means that the rows end within the area, so the last one of the
    // model is the last to paint.
    const int last = rowAt(area.bottom()) < 0 ? m_model->rowCount() - 1 : rowAt(area.bottom());

    // One flag for each row to be painted. Ranges are cut to these rows, so a selection of a
    // million costs no more than what is in sight: with rows 100 to 130 and a range of 90 to 105,
    // flags 0 to 5 are set.
    std::vector<bool> isSelected(last - first + 1);
    for (const QItemSelectionRange &range : selectionModel()->selection()) {
        for (int position = std::max(first, range.top()); position <= std::min(last, range.bottom()); ++position)
            isSelected[position - first] = true;
    }

    const QList<VisibleColumn> columns = columnsIn(area);
    for (int position = first; position <= last; ++position)
        paintRow(painter, position, isSelected[position - first], columns);
    // Without this call the texts that draw has collected would be missing. It follows the loop so
    // that they lie above the tints of the rows.
    m_textPainter.finish(painter);

    const int bottom = rowViewportPosition(last) + rowHeight(last);
    // The line takes the last pixel of its own column: at 100 with a width of 80 it is drawn at
    // 179. It ends with the last row.
    for (const VisibleColumn &column : columns)
        painter.fillRect(column.left + column.width - 1, area.top(), 1, bottom - area.top(), Color::gridLine);

    // The cell that Ctrl+C and Return mean.
    if (hasFocus() && currentIndex().isValid()) {
        painter.setPen(Color::accentBorder);
        // Half a pixel inwards, a line one pixel wide runs through the middle of the pixels
        // instead of between them.
        painter.drawRect(QRectF(visualRect(currentIndex())).adjusted(0.5, 0.5, -0.5, 0));
    }
}

QList<DataGridTableView::VisibleColumn> DataGridTableView::columnsIn(const QRect &area) const
{
    QList<VisibleColumn> columns;
    // Goes by place and not by column number, so moved columns come in the order shown and the
    // first one beyond the right edge ends the search. Beside the last column the place is -1 and
    // the list stays empty.
    for (int place = m_header->visualIndexAt(area.left()); place >= 0 && place < m_header->count(); ++place) {
        const int column = m_header->logicalIndex(place);
        if (columnViewportPosition(column) > area.right())
            break;
        columns.append({ column, columnViewportPosition(column), columnWidth(column) });
    }
    return columns;
}

void DataGridTableView::paintRow(QPainter &painter, int position, bool isSelected, const QList<VisibleColumn> &columns)
{
    // From here on, the position serves for geometry, stripes and search marks, and the row for
    // what belongs to the result itself.
    const qsizetype row = m_model->order().rowAt(position);
    const bool isDeleted = m_model->isDeleted(row);
    const QRect line(0, rowViewportPosition(position), viewport()->width(), rowHeight(position));
    if (isSelected)
        painter.fillRect(line, isActiveWindow() ? Color::selection : Color::inactiveSelection);
    else if (position % 2 && m_model->gridSettings().alternatesRows)
        painter.fillRect(line, Color::alternatingRow);
    // These tints are translucent and come after the ground, so a deleted or unsaved row still
    // shows whether it is selected.
    if (isDeleted)
        painter.fillRect(line, Color::systemRed.withAlpha(0.08));
    if (m_unsavedRows.contains(row))
        painter.fillRect(line, Color::systemOrange.withAlpha(0.10));

    for (const VisibleColumn &column : columns) {
        const QRect cell(column.left, line.top(), column.width, line.height());
        if (const auto tint = tintOf(position, row, column.index))
            painter.fillRect(cell, *tint);
        CellText text = m_model->text(row, column.index);
        // Set after the model has chosen a colour, so deletion overrides it.
        if (isDeleted)
            text.color = Color::tertiaryLabel;
        m_textPainter.draw(painter, cell.adjusted(Metric::gap, 0, -Metric::gap, 0), text);
    }
}

std::optional<QColor> DataGridTableView::tintOf(int position, qsizetype row, int column) const
{
    // The first that applies wins: deleted, then modified, then found. A deleted cell gets this on
    // top of the 0.08 of its line, about 0.17 together, so the row is paler beside its last
    // column.
    if (m_model->isDeleted(row))
        return Color::systemRed.withAlpha(0.10);
    if (m_model->isModified(row, column))
        return Color::systemOrange.withAlpha(0.10);
    // The search counts in positions, unlike the two checks above, which take the row.
    switch (m_search->markOf(position, column)) {
    case GridSearch::Mark::currentMatch: return Color::systemYellow.withAlpha(0.35);
    case GridSearch::Mark::match: return Color::systemYellow.withAlpha(0.15);
    case GridSearch::Mark::none: break;
    }
    return std::nullopt;
}
