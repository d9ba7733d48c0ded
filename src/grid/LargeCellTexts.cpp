#include "grid/LargeCellTexts.h"

#include "platform/Await.h"
#include "platform/SerialQueue.h"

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
    const CellText *text = m_texts.object(cell);
    return text ? *text : CellText { "…", DesignTokens::Color::tertiaryLabel };
}

QCoro::Task<> LargeCellTexts::decode(CellLocation cell)
{
    m_underWay.insert(cell);
    const CellText text = co_await awaitFor(this, runInBackground([rows = m_rows, settings = m_settings, cell] {
                                                return CellText::of(rows->value(cell.row, cell.col), settings);
                                            }));
    m_underWay.remove(cell);
    m_texts.insert(cell, new CellText(text));
    emit decoded();
}
