#pragma once

#include "model/export/ResultExport.h"
#include "ui/overlays/SavePanel.h"

class SegmentedPicker;

/// Asks for the file and the format of an export.
class ExportPanel final : public SavePanel {
    Q_OBJECT
public:
    explicit ExportPanel(QWidget *window);

    ExportFormat format() const;

private:
    void followFormat();

    SegmentedPicker *m_formats;
};
