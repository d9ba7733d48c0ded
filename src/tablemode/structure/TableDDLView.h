#pragma once

#include "model/SchemaInfo.h"
#include "ui/BNThemedView.h"

#include <QTimer>

class QPushButton;

/// A table's `ddlText`, to read, select and copy.
class TableDDLView final : public BNThemedView {
    Q_OBJECT
public:
    explicit TableDDLView(const TableInfo &table, QWidget *parent = nullptr);

private:
    QWidget *makeHeader();
    void copy();
    void showCopied(bool copied);

    QString m_text;
    QPushButton *m_copyButton;
    QTimer m_copiedTimer;
};
