#pragma once

#include <QListView>

/// A list on the ground of its panel, steered from a text field that keeps the keyboard.
class PassiveListView final : public QListView {
public:
    /// Takes over the delegate.
    PassiveListView(QAbstractItemModel *model, QAbstractItemDelegate *delegate)
    {
        delegate->setParent(this);
        setModel(model);
        setItemDelegate(delegate);
        setUniformItemSizes(true);
        setFrameShape(NoFrame);
        setFocusPolicy(Qt::NoFocus);
        setEditTriggers(NoEditTriggers);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        viewport()->setAutoFillBackground(false);
    }

    /// Stops at the first and the last row.
    void selectRow(int row, ScrollHint hint = EnsureVisible)
    {
        setCurrentIndex(model()->index(std::max(0, std::min(row, model()->rowCount() - 1)), 0));
        scrollTo(currentIndex(), hint);
    }
};
