#include "sidebar/outline/SidebarModel.h"

#include "ui/Labels.h"

/// What a row says besides its title.
static QStringList notesOf(const SidebarNode &node)
{
    const SidebarItem *item = node.item();
    if (!item)
        return {};
    QStringList notes { item->detail, item->mark ? item->mark->meaning : QString(), item->explanation };
    notes.removeAll(QString());
    return notes;
}

SidebarModel::SidebarModel(QObject *parent) : QAbstractItemModel(parent) { setSections({}); }

void SidebarModel::setSections(SidebarNode::List sections)
{
    beginResetModel();
    m_rootNode = std::make_unique<SidebarNode>(SidebarNode::Kind::section, QString(), std::move(sections));
    m_root = { .node = m_rootNode.get() };
    endResetModel();
}

const SidebarNode &SidebarModel::node(const QModelIndex &index)
{
    return *static_cast<const Place *>(index.constInternalPointer())->node;
}

SidebarModel::Place &SidebarModel::placeOf(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<Place *>(index.internalPointer()) : m_root;
}

QModelIndex SidebarModel::index(int row, int column, const QModelIndex &parent) const
{
    if (!hasIndex(row, column, parent))
        return {};
    Place &place = placeOf(parent);
    if (place.children.empty()) {
        place.children.reserve(place.node->children().size());
        for (const auto &child : place.node->children())
            place.children.push_back({ .node = child.get(), .parent = &place, .row = int(place.children.size()) });
    }
    return createIndex(row, column, &place.children[size_t(row)]);
}

QModelIndex SidebarModel::parent(const QModelIndex &index) const
{
    const Place *above = placeOf(index).parent;
    return above && above != &m_root ? createIndex(above->row, 0, above) : QModelIndex();
}

int SidebarModel::rowCount(const QModelIndex &parent) const { return int(placeOf(parent).node->children().size()); }

bool SidebarModel::hasChildren(const QModelIndex &parent) const { return placeOf(parent).node->hasChildren(); }

Qt::ItemFlags SidebarModel::flags(const QModelIndex &index) const
{
    // Neither pointer nor keys reach a section's title, so nobody can close it.
    const SidebarNode &shown = *placeOf(index).node;
    if (shown.kind() == SidebarNode::Kind::section)
        return Qt::NoItemFlags;
    if (shown.isLink())
        return Qt::ItemIsEnabled;
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable;
}

QVariant SidebarModel::data(const QModelIndex &index, int role) const
{
    const SidebarNode &shown = *placeOf(index).node;
    if (role == Qt::DisplayRole)
        return shown.name();
    if (role == Qt::AccessibleDescriptionRole)
        return notesOf(shown).join(", ");
    if (role == Qt::ToolTipRole && shown.kind() != SidebarNode::Kind::section)
        return plainToolTip((QStringList(shown.name()) + notesOf(shown)).join('\n'));
    return {};
}
