#include "inspectors/diagram/ERDViewController.h"

#include "inspectors/InspectorFooter.h"
#include "inspectors/ZoomButtons.h"
#include "inspectors/diagram/DiagramView.h"
#include "ui/Layouts.h"
#include "ui/feedback/EmptyStateView.h"

ERDViewController::ERDViewController(QWidget *parent) : QStackedWidget(parent)
{
    setAccessibleName("ERD");
    const QString symbolName = "point.3.connected.trianglepath.dotted";
    m_notConnected = new EmptyStateView(symbolName, "Not connected", "Connect to a database to see its diagram.");
    m_noTables = new EmptyStateView(symbolName, "No tables", "Tables and their foreign keys will appear here.");
    m_diagram = new DiagramView;
    m_diagramPage = new QWidget;
    const QString hint = "Click a table to follow its keys. Drag to move, Ctrl+scroll to zoom.";
    stackFlush(m_diagramPage, { m_diagram, new InspectorFooter(hint, { ZoomButtons::of(m_diagram) }) });
    addWidget(m_notConnected);
    addWidget(m_noTables);
    addWidget(m_diagramPage);
}

void ERDViewController::setSchema(const std::optional<SchemaInfo> &schema)
{
    if (!schema)
        return setCurrentWidget(m_notConnected);
    m_diagram->setSchema(*schema);
    setCurrentWidget(m_diagram->isEmpty() ? m_noTables : m_diagramPage);
}
