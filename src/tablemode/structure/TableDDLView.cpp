#include "tablemode/structure/TableDDLView.h"

#include "tablemode/structure/TableDDL.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/TextField.h"

#include <QBoxLayout>
#include <QPlainTextEdit>

using namespace DesignTokens;

static QWidget *makeHeader(const QString &ddl)
{
    auto *header = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    header->setFixedHeight(Metric::footer + 1);
    auto *row = new QHBoxLayout(header);
    row->setContentsMargins(16, 0, 16, 1);
    row->addWidget(new Label("Generated DDL", Font::smallMedium(), Color::secondaryLabel), 1);
    row->addWidget(new CopyButton("Copy", [ddl] { return ddl; }));
    return header;
}

TableDDLView::TableDDLView(const TableInfo &table, DatabaseType type, QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent)
{
    const QString ddl = ddlText(table, type);
    auto *text = new TextField<QPlainTextEdit>;
    text->setAccessibleName("Generated DDL");
    text->setReadOnly(true);
    text->setFrameShape(QFrame::NoFrame);
    text->setFont(Font::code());
    text->document()->setDocumentMargin(16);
    text->setPlainText(ddl);
    setFocusProxy(text);

    auto *layout = flushColumn(this);
    layout->addWidget(makeHeader(ddl));
    layout->addWidget(text, 1);
}
