#pragma once

#include "sidebar/outline/SidebarNode.h"

#include <QAbstractItemModel>

/// Presents a tree of nodes to a view, touching only the branches that the view opens.
class SidebarModel final : public QAbstractItemModel {
    Q_OBJECT
public:
    explicit SidebarModel(QObject *parent);

    void setSections(SidebarNode::List sections);
    /// Of a valid index of this model.
    static const SidebarNode &node(const QModelIndex &index);

    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return 1; }
    bool hasChildren(const QModelIndex &parent = {}) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;

private:
    /// Where a node stands in this tree, which a shared node cannot know.
    struct Place {
        const SidebarNode *node = nullptr;
        Place *parent = nullptr;
        int row = 0;
        std::vector<Place> children;
    };

    Place &placeOf(const QModelIndex &index) const;

    std::unique_ptr<SidebarNode> m_rootNode;
    mutable Place m_root;
};
