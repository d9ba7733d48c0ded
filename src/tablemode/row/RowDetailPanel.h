#pragma once

#include "model/SchemaInfo.h"
#include "model/result/QueryResult.h"
#include "ui/look/BNThemedView.h"

#include <QCoroTask>
#include <QTimer>

class ElidedLabel;
class InsetErrorBanner;
class Label;
class QPushButton;
class QScrollArea;
class QToolButton;
class QVBoxLayout;
class RowEditors;
class RowFieldView;

/// Shows the open row, a field for each column. Hidden while there is none.
class RowDetailPanel final : public BNThemedView {
    Q_OBJECT
public:
    static constexpr int widest = 320;

    explicit RowDetailPanel(RowEditors *rows, QWidget *parent = nullptr);

    void setOffersBringToLocal(bool offers);
    /// Nothing happens while there is nothing to save.
    void pressSave();
    /// After a click where the closed panel would appear: it stays away for the second click, and for what that opens.
    void waitForDoubleClick();

signals:
    void saveRequested();
    void followRequested(int column);
    void bringToLocalRequested();
    /// The panel closes while it has the keyboard.
    void focusReleased();

private:
    /// Asks first if that would lose what was typed.
    QCoro::Task<> closeRow();
    QWidget *makeHeader();
    QWidget *makeFieldList();
    QWidget *makeBringToLocalBar();
    QWidget *makeNotice();
    void showRow();
    void showState();
    void addFieldsNearView();
    void addFields();

    RowEditors *m_rows;
    ElidedLabel *m_rowName;
    QPushButton *m_save = nullptr;
    QToolButton *m_close = nullptr;
    QScrollArea *m_scrollArea = nullptr;
    InsetErrorBanner *m_failure = nullptr;
    QString m_shownFailure;
    QVBoxLayout *m_fieldList = nullptr;
    QWidget *m_bringToLocalBar = nullptr;
    QWidget *m_notice = nullptr;
    Label *m_noticeText = nullptr;
    QTimer m_doubleClickWait;

    /// Of the first columns, as far as the user has scrolled; they serve every row of this table and these columns.
    QList<RowFieldView *> m_fields;
    TableInfo m_table;
    QList<ColumnInfo> m_columns;
};
