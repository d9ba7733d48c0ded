#pragma once

#include "model/export/ResultExport.h"
#include "ui/overlays/SavePanel.h"

class QLabel;
class SegmentedPicker;

/// Asks for the file and the format of an export.
class ExportPanel final : public SavePanel {
    Q_OBJECT
public:
    explicit ExportPanel(QWidget *window);

    /// Says how many are exported.
    void showCount(const QString &rows);
    ExportFormat format() const;

private:
    void followFormat();

    SegmentedPicker *m_formats;
    QLabel *m_rows;
};
