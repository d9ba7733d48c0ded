#pragma once

#include "inspectors/json/JSONInspectorPopover.h"
#include "inspectors/map/PostGISMapPopover.h"
#include "model/result/QueryResult.h"

/// Opens the inspector that suits a cell: the map for a geometry, else the JSON inspector for JSON and for a text that the
/// grid shows only in part. One for each grid.
class CellInspector {
public:
    explicit CellInspector(JSONInspectorSurface surface) : m_jsonInspector(surface) { }

    /// `cell` counts in the result's own order; `place` is its rectangle in `view`. False when the result has no such
    /// cell, or it holds nothing to inspect. A text that can be edited is left to its editor.
    bool inspect(const QueryResult &result, CellLocation cell, QWidget *view, const QRect &place,
                 bool isEditable = false);

private:
    JSONInspectorPopover m_jsonInspector;
    PostGISMapPopover m_mapPopover;
};
