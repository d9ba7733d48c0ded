#pragma once

#include "grid/sorting/RowOrder.h"

#include <QHeaderView>

/// The names of the columns, with their types below where there are any, and a triangle for each sort key.
class TypedHeaderView final : public QHeaderView {
public:
    explicit TypedHeaderView(QWidget *parent);

    /// One for each column; without them the header has one line.
    void setTypes(const std::optional<QStringList> &types);
    void setSortKeys(const QList<SortKey> &keys);
    /// Puts moved columns back.
    void restoreOrder();

    /// What name and type need.
    int widthOfTitle(int column) const;
    QSize sizeHint() const override;

protected:
    void paintSection(QPainter *painter, const QRect &rect, int column) const override;
    bool viewportEvent(QEvent *event) override;

private:
    QString nameOf(int column) const;

    std::optional<QStringList> m_types;
    QList<SortKey> m_sortKeys;
};
