#include "inspectors/CellInspector.h"

#include "model/result/CellJSON.h"

bool CellInspector::inspect(const QueryResult &result, CellLocation cell, QWidget *view, const QRect &place)
{
    if (cell.row < 0 || cell.row >= result.rows->count() || cell.col < 0 || cell.col >= result.columns.size())
        return false;
    const QRect inSight = place & view->rect(); // a wide cell may reach beyond the window
    if (const auto geometry = result.rows->geometry(cell.row, cell.col)) {
        m_mapPopover.show(*geometry, view, inSight);
        return true;
    }
    const auto json = jsonText(result.columns[cell.col], result.value(cell.row, cell.col));
    if (json)
        m_jsonInspector.show(*json, view, inSight);
    return json.has_value();
}
