#include "inspectors/diagram/ERDViewController.h"

#include "connections/ConnectionManager.h"
#include "inspectors/InspectorControls.h"
#include "inspectors/ZoomButtons.h"
#include "inspectors/diagram/DiagramView.h"
#include "ui/EmptyStateView.h"

ERDViewController::ERDViewController(ConnectionManager &connectionManager, QWidget *parent) : QStackedWidget(parent)
{
    const QString symbolName = "point.3.connected.trianglepath.dotted";
    auto *notConnected = new EmptyStateView(symbolName, "Not connected", "Connect to a database to see its diagram.");
    auto *noTables = new EmptyStateView(symbolName, "No tables", "Tables and their foreign keys will appear here.");
    auto *diagram = new DiagramView;
    auto *diagramPage = new QWidget;
    const QString hint = "Click a table to follow its keys. Drag to move, Ctrl+scroll to zoom.";
    stackFlush(diagramPage, { diagram, new InspectorFooter(hint, { ZoomButtons::of(diagram) }) });
    addWidget(notConnected);
    addWidget(noTables);
    addWidget(diagramPage);

    const auto showSchema = [=, this, &connectionManager] {
        const std::optional<SchemaInfo> &schema = connectionManager.currentSchema();
        if (!schema) {
            setCurrentWidget(notConnected);
            return;
        }
        diagram->setSchema(*schema);
        setCurrentWidget(diagram->isEmpty() ? noTables : diagramPage);
    };
    connect(&connectionManager, &ConnectionManager::currentSchemaChanged, this, showSchema);
    showSchema();
}
