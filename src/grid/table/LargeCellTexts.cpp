/*
 * Answers at once with what is known of a large cell, while a worker reads it whole into a cache.
 * At most four cells are read at a time; one that is turned away starts when it is asked for
 * again, for which decoded gives the occasion.
 */
#include "grid/table/LargeCellTexts.h"

#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"

// With a queue, workers would still be busy with cells that were scrolled past long ago.
static constexpr int mostAtOnce = 4;

LargeCellTexts::LargeCellTexts(std::shared_ptr<const ResultRows> rows, const GridSettings &settings)
    : m_rows(std::move(rows)),
      m_settings(settings)
{
}

CellText LargeCellTexts::textOf(CellLocation cell)
{
    if (!m_texts.contains(cell) && !m_underWay.contains(cell) && m_underWay.size() < mostAtOnce)
        launch(decode(cell));
    if (const CellText *text = m_texts.object(cell))
        return *text;
    return beginningOf(cell).value_or(CellText { "…", DesignTokens::Color::tertiaryLabel });
}

std::optional<CellText> LargeCellTexts::beginningOf(CellLocation cell) const
{
    const auto read = m_rows->format(cell.col).verbatim;
    const auto beginning = read ? read(m_rows->bytes(cell.row, cell.col).substr(0, threshold)) : std::nullopt;
    return beginning ? std::optional(CellText::of(*beginning, m_settings)) : std::nullopt;
}

QCoro::Task<> LargeCellTexts::decode(CellLocation cell)
{
    // Noted before the first wait, so that a repaint meanwhile does not launch the same cell
    // again.
    m_underWay.insert(cell);
    // The worker holds copies and a share of the rows, and touches no member.
    const auto read = [rows = m_rows, cell, settings = m_settings] { return CellText::of(*rows, cell, settings); };
    const CellText text = co_await awaitFor(this, runInBackground(read));
    m_underWay.remove(cell);
    // The cache owns the text and may drop it; the cell is then read anew when asked for.
    m_texts.insert(cell, new CellText(text));
    emit decoded();
}
