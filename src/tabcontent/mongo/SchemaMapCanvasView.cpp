#include "tabcontent/mongo/SchemaMapCanvasView.h"

#include "tabcontent/mongo/SchemaMapCardView.h"
#include "ui/look/BNThemedView.h"
#include "ui/Labels.h"

#include <QBoxLayout>

using namespace DesignTokens;

SchemaMapCanvasView::SchemaMapCanvasView(QWidget *parent) : QScrollArea(parent)
{
    setAccessibleName("Schema map");
    setFrameShape(QFrame::NoFrame);
    setWidgetResizable(true);
    setGroups({});
}

void SchemaMapCanvasView::setGroups(const QList<SchemaMapLayout::Group> &groups)
{
    auto *content = new BNThemedView(Color::controlBackground);
    content->setAttribute(Qt::WA_OpaquePaintEvent); // scrolling then draws only what comes into view
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(16, 16, 16, 0);
    column->setSpacing(12);
    for (const auto &[database, collections] : groups) {
        const QString heading = database + QString(" (%1)").arg(collections.size());
        column->addWidget(new Label(heading, Font::bodySemibold(), Color::secondaryLabel));
        column->addLayout(makeRow(collections));
        column->addSpacing(12);
    }
    column->addStretch(1);
    setWidget(content);
}

QBoxLayout *SchemaMapCanvasView::makeRow(const QList<TableInfo> &collections)
{
    auto *row = new QHBoxLayout;
    for (const TableInfo &collection : collections) {
        auto *card = new SchemaMapCardView(collection);
        connect(card, &SchemaMapCardView::doubleClicked, this,
                [this, collection] { emit cardDoubleClicked(collection); });
        connect(card, &SchemaMapCardView::menuRequested, this,
                [this, collection](const QPoint &position) { emit cardMenuRequested(collection, position); });
        row->addWidget(card, 0, Qt::AlignTop);
    }
    row->addStretch();
    return row;
}
