#pragma once

#include "sidebar/outline/SidebarNode.h"

#include <QCoroTask>
#include <QObject>

class ConnectionManager;
class QMenu;

/// What can be done with a row of the schema. Nothing runs here: the window is asked for a tab.
class SchemaItemActions final : public QObject {
    Q_OBJECT
public:
    SchemaItemActions(ConnectionManager &manager, QObject *parent);

    void preview(const SidebarNode &node) const;
    void open(const SidebarNode &node);
    /// Adds nothing for a row without actions. The items keep what they act on, whatever becomes of the node.
    void fillMenu(QMenu &menu, const SidebarNode &node);

private:
    DatabaseType databaseType() const;
    void browse(const TableInfo &table, bool isPreview) const;
    void addTableItems(QMenu &menu, const TableInfo &table);
    void addCollectionItems(QMenu &menu, const TableInfo &collection);
    QCoro::Task<> openRoutineSource(RoutineRef routine);

    ConnectionManager &m_manager;
};
