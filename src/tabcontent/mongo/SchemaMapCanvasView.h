#pragma once

#include "tabcontent/mongo/SchemaMapLayout.h"

#include <QScrollArea>

class QBoxLayout;

/// For each database a heading and one row of cards, however long.
class SchemaMapCanvasView final : public QScrollArea {
    Q_OBJECT
public:
    explicit SchemaMapCanvasView(QWidget *parent = nullptr);

    void setGroups(const QList<SchemaMapLayout::Group> &groups);

signals:
    void cardDoubleClicked(const TableInfo &collection);
    void cardMenuRequested(const TableInfo &collection, const QPoint &globalPosition);

private:
    QBoxLayout *makeRow(const QList<TableInfo> &collections);
};
