#pragma once

#include "model/export/ResultExport.h"
#include "ui/overlays/SavePanel.h"

class SegmentedPicker;

/// Asks for the file and the format of an export.
class ExportPanel final : public SavePanel {
    Q_OBJECT
public:
    /// `rows` says how many are exported.
    ExportPanel(const QString &rows, QWidget *window);

    ExportFormat format() const;

private:
    void followFormat();

    SegmentedPicker *m_formats;
};
