#pragma once

#include <QStyledItemDelegate>

/// Draws a row of a SidebarModel: a tinted symbol and a text, or a section's title.
class SidebarRowDelegate final : public QStyledItemDelegate {
    Q_OBJECT
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
};
