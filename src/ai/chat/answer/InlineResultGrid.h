#pragma once

#include "model/cell/CellResult.h"

#include <QTableView>

/// The first thousand rows of a result, ten at a time, to read and to copy.
class InlineResultGrid final : public QTableView {
    Q_OBJECT
public:
    explicit InlineResultGrid(const CellResult &result);

private:
    void fitHeight();
    void copySelection() const;
};
