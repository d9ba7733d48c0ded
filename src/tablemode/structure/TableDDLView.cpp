#include "tablemode/structure/TableDDLView.h"

#include "editor/text/DocumentText.h"
#include "platform/waiting/Await.h"
#include "tablemode/structure/TableDDL.h"
#include "tablemode/structure/TableDefinition.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/TextField.h"

#include <QBoxLayout>
#include <QPlainTextEdit>

using namespace DesignTokens;

TableDDLView::TableDDLView(const TableInfo &table, DatabaseType type, std::shared_ptr<SQLDatabaseEngine> engine,
                           QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent),
      m_text(new TextField<QPlainTextEdit>)
{
    m_text->setAccessibleName("Generated DDL");
    m_text->setReadOnly(true);
    m_text->setFrameShape(QFrame::NoFrame);
    m_text->setFont(Font::code());
    m_text->document()->setDocumentMargin(16);
    m_text->setPlaceholderText("Loading…");
    setFocusProxy(m_text);

    auto *layout = flushColumn(this);
    layout->addWidget(makeHeader());
    layout->addWidget(m_text, 1);
    launch(load(table, type, std::move(engine)));
}

QWidget *TableDDLView::makeHeader()
{
    auto *header = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    header->setFixedHeight(Metric::footer + 1);
    auto *row = new QHBoxLayout(header);
    row->setContentsMargins(16, 0, 16, 1);
    row->addWidget(new Label("Generated DDL", Font::smallMedium(), Color::secondaryLabel), 1);
    row->addWidget(new CopyButton("Copy", [this] { return wholeText(*m_text->document()); }));
    return header;
}

QCoro::Task<> TableDDLView::load(TableInfo table, DatabaseType type, std::shared_ptr<SQLDatabaseEngine> engine)
{
    try {
        if (!engine)
            throw DatabaseError::notConnected();
        const QString query = TableDefinition::query(table, type);
        const QueryResult answer = co_await awaitFor(this, engine->executeOwnQuery(query, m_request.begin()));
        m_text->setPlainText(TableDefinition::script(answer, type));
    } catch (const std::exception &error) {
        const QString reason = errorMessage(error).simplified();
        m_text->setPlainText(
            "-- A summary only, of what this session may see, without checks, partitions, triggers and options: "
            + reason + "\n\n" + ddlText(table, type));
    }
}
