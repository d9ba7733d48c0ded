#pragma once

#include "model/result/QueryResult.h"
#include "ui/look/BNThemedView.h"

#include <optional>

class Label;

/// The row count and the time of a result, under its grid.
class StatusBarView final : public BNThemedView {
    Q_OBJECT
public:
    explicit StatusBarView(QWidget *parent = nullptr);

    void setFigures(std::optional<RowCounts> rows, std::optional<double> executionTime, bool reachedRowLimit = false);
    void clear() { setFigures(std::nullopt, std::nullopt); }

private:
    Label *m_rowCount;
    Label *m_executionTime;
};
