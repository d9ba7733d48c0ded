#pragma once

#include "model/engine/DatabaseEngine.h"
#include "sidebar/SidebarSection.h"

#include <functional>
#include <memory>
#include <variant>
#include <vector>

/// One row of the sidebar with the rows below it. It never changes, so a filtered tree shares nodes with the whole.
class SidebarNode {
public:
    using List = std::vector<std::shared_ptr<const SidebarNode>>;
    using ChildMaker = std::function<List()>;
    /// What the row opens. A table is shared with the node's maker of children.
    using Record = std::variant<std::monostate, std::shared_ptr<const TableInfo>, std::shared_ptr<const RoutineRef>,
                                std::shared_ptr<const SidebarItem>>;

    enum class Kind {
        section,
        schema,
        table,
        view,
        function,
        procedure,
        column,
        primaryKeyColumn,
        index,
        foreignKey,
        tablesFolder,
        viewsFolder,
        functionFolder,
        procedureFolder,
        columnsFolder,
        indexesFolder,
        foreignKeysFolder,
        savedQueryFolder,
        savedQuery,
        item,
    };

    SidebarNode(Kind kind, QString name, List children = {}, Record record = {});
    /// The children, at least one, are made when they are first asked for.
    SidebarNode(Kind kind, QString name, ChildMaker makeChildren, Record record = {});

    Kind kind() const { return m_kind; }
    const QString &name() const { return m_name; }
    /// Null unless the row is a table, view or collection.
    const TableInfo *table() const { return record<TableInfo>(); }
    /// Null unless the row is a function or procedure.
    const RoutineRef *routine() const { return record<RoutineRef>(); }
    /// Null unless the row lies in the section of a feature.
    const SidebarItem *item() const { return record<SidebarItem>(); }
    bool isLink() const { return item() && item()->isLink; }
    bool opensOnClick() const { return item() && item()->onOpen; }

    bool hasChildren() const { return m_makeChildren || !m_children.empty() || (item() && item()->onUnfold); }
    const List &children() const;

    /// Whether the row's own text holds `text`, in any letter case.
    bool matches(const QString &text) const { return m_name.contains(text, Qt::CaseInsensitive); }
    /// The nodes that match, each with all below it, and the way to them.
    static List filterNodes(const List &nodes, const QString &text);

private:
    template <typename T> const T *record() const
    {
        const auto *held = std::get_if<std::shared_ptr<const T>>(&m_record);
        return held ? held->get() : nullptr;
    }
    bool leadsToMatch(const QString &foldedText) const;
    void appendTextBelow(QString &text) const;

    Kind m_kind;
    QString m_name;
    Record m_record;
    mutable ChildMaker m_makeChildren;
    mutable List m_children;
    /// Of a table that has been searched: the case-folded texts of all rows below it.
    mutable QString m_textBelow;
};
