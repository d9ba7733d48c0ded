#include "tablemode/structure/TableDDLView.h"

#include "tablemode/structure/TableDDL.h"
#include "ui/Labels.h"
#include "ui/Symbols.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QPlainTextEdit>
#include <QPushButton>

using namespace DesignTokens;

TableDDLView::TableDDLView(const TableInfo &table, QWidget *parent)
    : BNThemedView(Color::controlBackground, {}, parent),
      m_text(ddlText(table)),
      m_copyButton(new QPushButton)
{
    auto *text = new QPlainTextEdit;
    text->setReadOnly(true);
    text->setFrameShape(QFrame::NoFrame);
    text->setFont(Font::code());
    text->document()->setDocumentMargin(16);
    text->setPlainText(m_text);
    setFocusProxy(text);

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(makeHeader());
    layout->addWidget(text, 1);

    m_copiedTimer.setSingleShot(true);
    m_copiedTimer.setInterval(1500);
    connect(&m_copiedTimer, &QTimer::timeout, this, [this] { showCopied(false); });
}

QWidget *TableDDLView::makeHeader()
{
    m_copyButton->setProperty("small", true);
    m_copyButton->setIconSize({ 12, 12 });
    showCopied(false);
    connect(m_copyButton, &QPushButton::clicked, this, &TableDDLView::copy);

    auto *header = new BNThemedView(Color::windowBackground, Qt::BottomEdge);
    header->setFixedHeight(Metric::footer + 1);
    auto *row = new QHBoxLayout(header);
    row->setContentsMargins(16, 0, 16, 1);
    row->addWidget(new Label("Generated DDL", Font::system(12, QFont::Medium), Color::secondaryLabel), 1);
    row->addWidget(m_copyButton);
    return header;
}

void TableDDLView::copy()
{
    QGuiApplication::clipboard()->setText(m_text);
    showCopied(true);
    m_copiedTimer.start();
}

void TableDDLView::showCopied(bool copied)
{
    m_copyButton->setText(copied ? "Copied" : "Copy");
    m_copyButton->setIcon(copied ? symbol("checkmark", Color::systemGreen) : symbol("doc.on.doc", Color::accent));
}
