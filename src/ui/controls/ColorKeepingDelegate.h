#pragma once

#include <QStyledItemDelegate>

/// For lists whose colours mean something: they show on the selected row too.
class ColorKeepingDelegate final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        option->palette.setBrush(QPalette::HighlightedText, option->palette.text());
        option->state &= ~QStyle::State_HasFocus;
    }
};
