#pragma once

#include "inspectors/InspectorPopover.h"
#include "platform/RawValue.h"

enum class JSONInspectorSurface { sqlTab, mongoCollection, tableBrowser, tableMode, notebookSQLCell };
constexpr auto rawValues(JSONInspectorSurface)
{
    return std::array { "sqlTab", "mongoCollection", "tableBrowser", "tableMode", "notebookSQLCell" };
}

/// Opens in the size to which the user last dragged an inspector of the same surface.
class JSONInspectorPopover final : public InspectorPopover {
public:
    explicit JSONInspectorPopover(JSONInspectorSurface surface);

    void show(const QString &rawJSON, bool isExtended, QWidget *view, const QRect &place);

private:
    QByteArray m_sizeKey;
};
