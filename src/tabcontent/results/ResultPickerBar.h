#pragma once

#include "model/result/QueryResult.h"
#include "ui/look/BNThemedView.h"

class Label;
class QScrollArea;
class SegmentedPicker;

/// One segment for each statement of a script. Hidden unless there are several.
class ResultPickerBar final : public BNThemedView {
    Q_OBJECT
public:
    explicit ResultPickerBar(QWidget *parent = nullptr);

    /// The first one is chosen.
    void setResults(const QList<SQLStatementResult> &results);

signals:
    void picked(int index);

private:
    Label *m_summary;
    SegmentedPicker *m_segments;
    QScrollArea *m_scrollArea;
};
