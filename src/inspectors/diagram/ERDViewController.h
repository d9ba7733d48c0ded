#pragma once

#include "model/SchemaInfo.h"

#include <QStackedWidget>

class DiagramView;

/// The entity-relationship diagram of a schema. Nothing of it is saved.
class ERDViewController final : public QStackedWidget {
    Q_OBJECT
public:
    explicit ERDViewController(QWidget *parent = nullptr);

    /// Nothing while there is no connection.
    void setSchema(const std::optional<SchemaInfo> &schema);

private:
    QWidget *m_notConnected;
    QWidget *m_noTables;
    QWidget *m_diagramPage;
    DiagramView *m_diagram;
};
