#include "tablemode/browser/SQLPreviewSheet.h"

#include "ui/look/DesignTokens.h"
#include "ui/controls/TextField.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

SQLPreviewSheet::SQLPreviewSheet(const QList<TransactionStatement> &statements, QWidget *parent)
    : Sheet("Preview SQL", parent)
{
    QStringList lines;
    for (const TransactionStatement &statement : statements)
        lines.append(statement.sql + ';');
    const QString script = lines.join('\n');

    auto *text = new TextField<QPlainTextEdit>(script);
    text->setAccessibleName("SQL");
    text->setReadOnly(true);
    text->setFont(DesignTokens::Font::monoSmall());
    text->setMinimumSize(500, 200);
    content()->addWidget(text);

    connect(addButton("Close"), &QPushButton::clicked, this, &QDialog::reject);
    QPushButton *copy = addDefaultButton("Copy && Close");
    copy->setFocus();
    connect(copy, &QPushButton::clicked, this, [this, script] {
        QGuiApplication::clipboard()->setText(script);
        accept();
    });
}
