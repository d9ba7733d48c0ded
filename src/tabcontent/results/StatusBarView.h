#pragma once

#include "model/result/QueryResult.h"
#include "ui/look/BNThemedView.h"

#include <optional>

class Label;

/// The row count, the time and the database of a result, under its grid.
class StatusBarView final : public BNThemedView {
    Q_OBJECT
public:
    explicit StatusBarView(QWidget *parent = nullptr);

    /// `name` goes before them.
    void setFigures(const QueryResult &result, bool reachedRowLimit = false, const QString &name = {});
    /// In place of figures.
    void setText(const QString &text);
    void clear() { setText({}); }

private:
    Label *m_rowCount;
    Label *m_executionTime;
};
