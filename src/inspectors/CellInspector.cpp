/*
 * Tries a geometry first, then JSON, then a text that is cut off and cannot be edited, and says
 * whether anything was shown.
 */
#include "inspectors/CellInspector.h"

#include "model/UserSettings.h"
#include "model/result/CellJSON.h"
#include "ui/look/DesignTokens.h"

using namespace DesignTokens;

/// By the font of grids.
static bool isCut(const QString &text, int width)
{
    const QFontMetrics metrics(Font::monospaced(settings().value(UserSettings::dataGridFontSize)));
    // A line break counts as cut at any width. Measuring at most 1000 characters bounds the cost
    // of a long text, and the two gaps are the margins that the grid leaves around it.
    return text.contains('\n') || metrics.horizontalAdvance(text.left(1000)) > width - 2 * Metric::gap;
}

bool CellInspector::inspect(const QueryResult &result, CellLocation cell, QWidget *view, const QRect &place,
                            bool isEditable)
{
    if (cell.row < 0 || cell.row >= result.rows->count() || cell.col < 0 || cell.col >= result.columns.size())
        return false;
    const QRect inSight = place & view->rect(); // a wide cell may reach beyond the window
    if (const auto geometry = result.rows->geometry(cell.row, cell.col)) {
        m_mapPopover.show(*geometry, view, inSight);
        return true;
    }
    const DatabaseValue value = result.value(cell.row, cell.col);
    auto text = jsonText(result.columns[cell.col], value);
    // Goes by the width of the whole cell, since a cell partly out of sight is not cut for that
    // reason.
    if (!text && !isEditable && isCut(value.description(), place.width()))
        text = value.description();
    const bool isOfDocument = result.rows->source(); // else it is shown as it is stored
    if (text)
        m_jsonInspector.show(*text, isOfDocument, view, inSight);
    return text.has_value();
}
