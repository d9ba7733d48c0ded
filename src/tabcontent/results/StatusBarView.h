#pragma once

#include "ui/BNThemedView.h"

#include <optional>

class Label;

/// "1 row", "0 rows".
QString rowCountText(qsizetype count);
/// "42 ms", "1.50 s".
QString executionTimeText(double seconds);

/// The row count and the time of a result, under its grid.
class StatusBarView final : public BNThemedView {
    Q_OBJECT
public:
    explicit StatusBarView(QWidget *parent = nullptr);

    void setFigures(std::optional<qsizetype> rowCount, std::optional<double> executionTime,
                    bool reachedRowLimit = false);
    void clear() { setFigures(std::nullopt, std::nullopt); }

private:
    Label *m_rowCount;
    Label *m_executionTime;
};
