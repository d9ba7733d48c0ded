#pragma once

#include "sidebar/outline/SidebarNode.h"
#include "ui/controls/SourceList.h"

#include <QHash>

class SidebarModel;

/// The tree with the sections "SCHEMA" and "SAVED QUERIES" between those of features. What the user has opened and
/// selected outlasts new content and a filter.
class SidebarOutline final : public SourceList {
    Q_OBJECT
public:
    explicit SidebarOutline(QWidget *parent = nullptr);

    /// Takes the two sections of a connection away, and forgets their filter, selection and open rows.
    void clear();
    void setSchemaTree(SidebarNode::List nodes);
    void setSavedQueries(SidebarNode::List nodes);
    void setSection(const SidebarSection &section);
    /// Applies to the schema alone; an empty text shows all of it.
    void setFilter(const QString &text);
    /// Takes the focus, and selects the first row unless one is selected.
    void enterFromAbove();

signals:
    void previewRequested(const SidebarNode &node);
    void openRequested(const SidebarNode &node);
    void menuRequested(const SidebarNode &node, const QPoint &globalPlace);

protected:
    void focusInEvent(QFocusEvent *event) override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    /// The texts of the rows that lead to a row, without counts: what is left of it after new content.
    using Path = QStringList;

    void reload();
    void restoreExpansion(const QModelIndex &parent, const Path &parentPath);
    void expandMatches(const QModelIndex &parent, bool opensAll, int &rowsLeft);
    void rememberExpansion(const QModelIndex &index, bool isOpen);
    void preview(const SidebarNode &node);
    void callLater(const std::function<void()> &handler);
    void openOrToggle(const QModelIndex &index);
    QModelIndex schemaSection() const;
    static Path pathOf(QModelIndex index);
    QModelIndex indexOf(const Path &path) const;
    void placeFocusRing();

    SidebarModel *m_model;
    /// None without a connection.
    std::optional<SidebarNode::List> m_schemaTree;
    SidebarNode::List m_savedQueries;
    SidebarNode::List m_sectionsAbove;
    SidebarNode::List m_sectionsBelow;
    QString m_filter;
    /// The rows that the user opened or closed while no filter was applied.
    QHash<Path, bool> m_isOpen;
    Path m_selected;
    bool m_isReloading = false;
};
