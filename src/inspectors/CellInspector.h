#pragma once

#include "inspectors/json/JSONInspectorPopover.h"
#include "inspectors/map/PostGISMapPopover.h"
#include "model/result/QueryResult.h"

/// Opens the inspector that suits a cell: the map for a geometry, else the JSON inspector for JSON. One for each grid.
class CellInspector {
public:
    explicit CellInspector(JSONInspectorSurface surface) : m_jsonInspector(surface) { }

    /// `cell` counts in the result's own order; `place` is its rectangle in `view`. False when the result has no such
    /// cell, or it holds nothing to inspect.
    bool inspect(const QueryResult &result, CellLocation cell, QWidget *view, const QRect &place);

private:
    JSONInspectorPopover m_jsonInspector;
    PostGISMapPopover m_mapPopover;
};
