#pragma once

#include "model/export/ResultExport.h"

#include <QCoroTask>
#include <QFileDialog>

class SegmentedPicker;

/// Asks for the file and the format of an export.
class ExportPanel final : public QFileDialog {
    Q_OBJECT
public:
    explicit ExportPanel(QWidget *window);

    ExportFormat format() const;

protected:
    void accept() override;

private:
    QCoro::Task<> acceptIfReplacing(QString name);
    void followFormat();

    SegmentedPicker *m_formats;
};
