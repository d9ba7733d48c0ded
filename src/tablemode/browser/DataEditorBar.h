#pragma once

#include "ui/look/BNThemedView.h"

class Label;
class ProgressBarView;
class QPushButton;

/// The bar under an editable grid: adding and deleting rows, and what can be done with the pending changes.
class DataEditorBar final : public BNThemedView {
    Q_OBJECT
public:
    struct State {
        qsizetype changeCount = 0;
        bool canInsert = false;
        bool canModifyRows = false;
        bool canDeleteRows = false;
        /// Present when the table has more rows than these, which are all that is shown.
        std::optional<int> rowLimit;
        bool isCommitting = false;
        std::optional<QString> commitError {};
        /// Of a commit that has succeeded. There is never one beside an error.
        QString commitNote {};
    };

    explicit DataEditorBar(QWidget *parent = nullptr);

    void setState(const State &state);

signals:
    void insertRowRequested();
    void deleteRowsRequested();
    void previewRequested();
    void discardRequested();
    void commitRequested();

private:
    QPushButton *makeButton(const QString &title, void (DataEditorBar::*request)(), const QIcon &icon = {});
    QWidget *makePendingGroup();
    void showMessage(const QString &message, DesignTokens::DynamicColor color, const QString &spokenStart = {});

    QPushButton *m_insertButton;
    QPushButton *m_deleteButton;
    ProgressBarView *m_progress;
    Label *m_count;
    QWidget *m_pendingGroup;
    Label *m_noticeText;
    QWidget *m_notice;
    Label *m_message;
};
