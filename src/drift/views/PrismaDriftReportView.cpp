#include "drift/views/PrismaDriftReportView.h"

#include "drift/views/DriftControls.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Card.h"
#include "ui/controls/CopyButton.h"
#include "ui/controls/TextField.h"

#include <QBoxLayout>
#include <QPlainTextEdit>

using namespace DesignTokens;

static QHBoxLayout *besideSymbol(SymbolView *icon, Label *text)
{
    auto *row = new QHBoxLayout;
    row->setSpacing(Metric::gap);
    row->addWidget(icon, 0, Qt::AlignTop);
    row->addWidget(text, 1);
    return row;
}

static QWidget *makeSQLView(const QString &sql)
{
    auto *text = new TextField<QPlainTextEdit>;
    text->setReadOnly(true);
    text->setAccessibleName("SQL for review");
    text->setFrameShape(QFrame::NoFrame);
    text->setLineWrapMode(QPlainTextEdit::NoWrap);
    text->setFont(Font::monoSmall());
    text->setPlainText(sql);
    auto *card = new Card(Color::textBackground);
    auto *column = new QVBoxLayout(card);
    column->setContentsMargins(Metric::gap, Metric::gap, Metric::gap, Metric::gap);
    column->addWidget(text);
    return card;
}

PrismaDriftReportView::PrismaDriftReportView(const DriftResult &result) : m_checkedAt(result.checkedAt)
{
    const PrismaDriftReport &report = result.prismaReport.value();
    const bool hasDrift = report.status == PrismaDriftReport::Status::drift;
    const DynamicColor color = hasDrift ? Color::systemOrange : Color::systemGreen;
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(20, 20, 20, 20);
    column->setSpacing(12);
    column->addLayout(
        besideSymbol(new SymbolView(hasDrift ? "exclamationmark.triangle.fill" : "checkmark.seal.fill", color, 20),
                     new Label(report.headline(), Font::title(), color)));
    column->addWidget(makeDriftNote("Prisma CLI " + report.cliVersion + " · " + result.schemaFilePath));
    column->addWidget(makeDriftNote("Default PostgreSQL schema: " + report.defaultSchema));
    if (report.sql) {
        column->addWidget(makeSQLView(*report.sql), 1);
        column->addWidget(new CopyButton("Copy SQL for review", [sql = *report.sql] { return sql; }), 0, Qt::AlignLeft);
    }
    column->addLayout(besideSymbol(new SymbolView("info.circle", Color::secondaryLabel, 14),
                                   makeDriftNote(PrismaDriftReport::scope)));
    column->addStretch();
}
