#include "sidebar/outline/SidebarOutline.h"

#include "sidebar/outline/SidebarModel.h"
#include "sidebar/outline/SidebarRowDelegate.h"
#include "sidebar/outline/SidebarTrees.h"
#include "ui/FocusOrder.h"

#include <QContextMenuEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

namespace {

using Kind = SidebarNode::Kind;

const QString schemaTitle = "SCHEMA";
const QString savedQueriesTitle = "SAVED QUERIES";

/// How many rows a filter uncovers below the tables. More would be slow to lay out, and nobody reads them.
constexpr int uncoveredRowLimit = 500;

bool holdsTables(const SidebarNode &node)
{
    return node.kind() == Kind::schema || node.kind() == Kind::tablesFolder || node.kind() == Kind::viewsFolder;
}

/// A row's text, but without a folder's count, which changes with the schema.
QString keyOf(const SidebarNode &node)
{
    switch (node.kind()) {
    case Kind::tablesFolder:
    case Kind::viewsFolder:
    case Kind::functionFolder:
    case Kind::procedureFolder:
    case Kind::columnsFolder:
    case Kind::indexesFolder:
    case Kind::foreignKeysFolder: return node.name().section(" (", 0, 0);
    case Kind::item: return node.item()->id;
    default: return node.name();
    }
}

/// Stops counting where the rows run out.
bool fitsInto(const SidebarNode &node, int &rowsLeft)
{
    return --rowsLeft >= 0
        && std::ranges::all_of(node.children(), [&rowsLeft](const auto &child) { return fitsInto(*child, rowsLeft); });
}

/// Whether the row is shown for its own text or for that of a row above it, and not for one below.
bool isMatched(QModelIndex index, const QString &filter)
{
    for (; index.parent().isValid(); index = index.parent()) {
        if (SidebarModel::node(index).matches(filter))
            return true;
    }
    return false;
}

bool isLink(const QModelIndex &index) { return index.isValid() && SidebarModel::node(index).isLink(); }

bool opensOnClick(const QModelIndex &index) { return index.isValid() && SidebarModel::node(index).opensOnClick(); }

bool isSmall(const SidebarNode &tree)
{
    int rowsLeft = uncoveredRowLimit;
    return fitsInto(tree, rowsLeft);
}

}

SidebarOutline::SidebarOutline(QWidget *parent) : SourceList(parent), m_model(new SidebarModel(this))
{
    setModel(m_model);
    setItemDelegate(new SidebarRowDelegate(this));
    setExpandsOnDoubleClick(false);
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex &index) { rememberExpansion(index, true); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex &index) { rememberExpansion(index, false); });
    connect(this, &QTreeView::doubleClicked, this, &SidebarOutline::openOrToggle);
}

// Content

void SidebarOutline::clear()
{
    m_schemaTree.reset();
    m_savedQueries.clear();
    const auto isOfConnection
        = [](const Path &path) { return path.value(0) == schemaTitle || path.value(0) == savedQueriesTitle; };
    m_isOpen.removeIf([&](const auto &row) { return isOfConnection(row.key()); });
    if (isOfConnection(m_selected))
        m_selected.clear();
    reload();
}

void SidebarOutline::setSchemaTree(SidebarNode::List nodes)
{
    m_schemaTree = std::move(nodes);
    reload();
}

void SidebarOutline::setSavedQueries(SidebarNode::List nodes)
{
    if (nodes.empty() && m_savedQueries.empty())
        return;
    m_savedQueries = std::move(nodes);
    reload();
}

void SidebarOutline::setSection(const SidebarSection &section)
{
    SidebarNode::List &sections
        = section.place == SidebarSection::Place::aboveSchema ? m_sectionsAbove : m_sectionsBelow;
    const auto known = std::ranges::find(sections, section.title, &SidebarNode::name);
    (known == sections.end() ? sections.emplace_back() : *known)
        = std::make_shared<SidebarNode>(Kind::section, section.title, makeItemTree(section.items));
    reload();
}

void SidebarOutline::setFilter(const QString &text)
{
    m_filter = text;
    reload();
    scrollToTop();
    if (text.isEmpty())
        scrollTo(currentIndex());
}

void SidebarOutline::reload()
{
    const QScopedValueRollback reloading(m_isReloading, true);
    const int scrollPosition = verticalScrollBar()->value();
    const bool isFiltered = m_schemaTree && !m_filter.isEmpty();
    SidebarNode::List sections = m_sectionsAbove;
    if (m_schemaTree) {
        sections.push_back(std::make_shared<SidebarNode>(Kind::section, schemaTitle,
                                                         isFiltered ? SidebarNode::filterNodes(*m_schemaTree, m_filter)
                                                                    : *m_schemaTree));
        sections.push_back(std::make_shared<SidebarNode>(Kind::section, savedQueriesTitle, m_savedQueries));
    }
    sections.insert(sections.end(), m_sectionsBelow.begin(), m_sectionsBelow.end());
    setFocusPolicy(sections.empty() ? Qt::NoFocus : Qt::StrongFocus);
    m_model->setSections(std::move(sections));

    // The reset has put off the layout, so all this opening costs one pass.
    restoreExpansion({}, {});
    if (isFiltered) {
        int rowsLeft = uncoveredRowLimit;
        expandMatches(schemaSection(), isSmall(SidebarModel::node(schemaSection())), rowsLeft);
    }
    executeDelayedItemsLayout();
    setAutoScroll(false); // which would open a closed folder above the row
    if (const QModelIndex selected = indexOf(m_selected); selected.isValid())
        setCurrentIndex(selected);
    else if (window()->focusWidget() == this)
        placeFocusRing();
    setAutoScroll(true);
    verticalScrollBar()->setValue(scrollPosition);
}

// Which rows are open

void SidebarOutline::restoreExpansion(const QModelIndex &parent, const Path &parentPath)
{
    const bool isInOnlySchema = parentPath.size() == 2 && m_model->rowCount(parent.parent()) == 1;
    for (int row = 0, count = m_model->rowCount(parent); row < count; ++row) {
        const QModelIndex index = m_model->index(row, 0, parent);
        const SidebarNode &node = SidebarModel::node(index);
        const Path path = parentPath + Path { keyOf(node) };
        const bool isOpenAtFirst = node.item() ? node.item()->isOpenAtFirst
                                               : (parentPath.size() == 1 || isInOnlySchema) && holdsTables(node);
        if (node.kind() == Kind::section || m_isOpen.value(path, isOpenAtFirst)) {
            expand(index);
            restoreExpansion(index, path);
        }
    }
}

/// A small result is opened to its last row. Of a large one every table is listed, and the first few are opened as far
/// as their matches.
void SidebarOutline::expandMatches(const QModelIndex &parent, bool opensAll, int &rowsLeft)
{
    const bool isInsideTable = parent.parent().isValid() && !holdsTables(SidebarModel::node(parent));
    for (int row = 0, count = m_model->rowCount(parent); row < count; ++row) {
        const QModelIndex index = m_model->index(row, 0, parent);
        const SidebarNode &node = SidebarModel::node(index);
        if (isInsideTable)
            --rowsLeft;
        const bool staysClosed = node.table() && !opensAll && (rowsLeft <= 0 || isMatched(index, m_filter));
        if (node.hasChildren() && !staysClosed) {
            expand(index);
            expandMatches(index, opensAll, rowsLeft);
        }
    }
}

void SidebarOutline::rememberExpansion(const QModelIndex &index, bool isOpen)
{
    if (m_isReloading)
        return;
    const SidebarItem *item = SidebarModel::node(index).item();
    if (item || m_filter.isEmpty())
        m_isOpen.insert(pathOf(index), isOpen);
    if (item && isOpen)
        callLater(item->onUnfold);
}

QModelIndex SidebarOutline::schemaSection() const { return m_model->index(int(m_sectionsAbove.size()), 0); }

SidebarOutline::Path SidebarOutline::pathOf(QModelIndex index)
{
    Path path;
    for (; index.isValid(); index = index.parent())
        path.prepend(keyOf(SidebarModel::node(index)));
    return path;
}

QModelIndex SidebarOutline::indexOf(const Path &path) const
{
    QModelIndex index;
    for (const QString &key : path) {
        index = m_model->index(0, 0, index);
        while (index.isValid() && keyOf(SidebarModel::node(index)) != key)
            index = index.siblingAtRow(index.row() + 1);
        if (!index.isValid())
            return {};
    }
    return index;
}

// What the user does

void SidebarOutline::enterFromAbove()
{
    setFocus();
    // Only a selected row shows where the focus has gone.
    if (!selectionModel()->hasSelection())
        setCurrentIndex(m_model->index(0, 0, schemaSection()));
}

/// The keyboard begins at the schema, whatever sections lie above it.
void SidebarOutline::placeFocusRing()
{
    const QModelIndex inSchema = m_schemaTree ? m_model->index(0, 0, schemaSection()) : QModelIndex();
    selectionModel()->setCurrentIndex(inSchema.isValid() ? inSchema : moveCursor(MoveNext, {}),
                                      QItemSelectionModel::NoUpdate);
}

void SidebarOutline::focusInEvent(QFocusEvent *event)
{
    if (!currentIndex().isValid() && event->reason() != Qt::MouseFocusReason)
        placeFocusRing();
    SourceList::focusInEvent(event);
}

void SidebarOutline::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    SourceList::selectionChanged(selected, deselected);
    if (m_isReloading)
        return;
    const QModelIndex index = selected.indexes().value(0);
    m_selected = pathOf(index);
    if (index.isValid())
        preview(SidebarModel::node(index));
}

/// A tab that comes to the front takes the keyboard, but whoever goes from row to row wants to go on.
void SidebarOutline::preview(const SidebarNode &node)
{
    handOverKeyboard(this, [this, &node] {
        emit previewRequested(node);
        return this;
    });
}

/// A handler may set its section anew, which must not happen under the event that is being handled.
void SidebarOutline::callLater(const std::function<void()> &handler)
{
    if (handler)
        QMetaObject::invokeMethod(this, handler, Qt::QueuedConnection);
}

void SidebarOutline::openOrToggle(const QModelIndex &index)
{
    if (!index.flags().testFlag(Qt::ItemIsEnabled))
        return;
    if (const SidebarNode &node = SidebarModel::node(index); node.table() || node.routine())
        emit openRequested(node);
    else if (node.item() && node.item()->onOpen)
        callLater(node.item()->onOpen);
    else
        setExpanded(index, !isExpanded(index));
}

void SidebarOutline::mousePressEvent(QMouseEvent *event)
{
    // Selecting opens a tab, which asking for the menu must not.
    if (event->button() != Qt::LeftButton)
        return;
    const QModelIndex index = indexAt(event->pos());
    if (isLink(index))
        return openOrToggle(index);
    // The selected row's tab may have been closed or left since.
    const bool isChosenAgain = selectionModel()->isSelected(index) && visualRect(index).contains(event->pos());
    SourceList::mousePressEvent(event);
    if (opensOnClick(index))
        openOrToggle(index);
    else if (isChosenAgain)
        preview(SidebarModel::node(index));
}

void SidebarOutline::mouseMoveEvent(QMouseEvent *event)
{
    // Dragging would select, and so open, every row on its way.
    if (event->buttons() == Qt::NoButton)
        SourceList::mouseMoveEvent(event);
}

void SidebarOutline::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return;
    if (opensOnClick(indexAt(event->pos())))
        callLater([this] { window()->setFocus(); }); // back to what the first click opens
    else
        SourceList::mouseDoubleClickEvent(event);
}

void SidebarOutline::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        openOrToggle(currentIndex());
    else
        SourceList::keyPressEvent(event);
}

void SidebarOutline::contextMenuEvent(QContextMenuEvent *event)
{
    const bool isByMouse = event->reason() == QContextMenuEvent::Mouse;
    const QModelIndex index = isByMouse ? indexAt(event->pos()) : currentIndex();
    if (index.isValid()) {
        emit menuRequested(SidebarModel::node(index),
                           isByMouse ? event->globalPos() : viewport()->mapToGlobal(visualRect(index).bottomLeft()));
    }
}
