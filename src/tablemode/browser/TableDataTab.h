#pragma once

#include "platform/waiting/LatestRequest.h"
#include "tablemode/browser/DataTabCoordinator.h"
#include "ui/look/BNThemedView.h"

#include <QCoroTask>

class DataEditorBar;
class Label;
class ProgressBarView;
class QStackedLayout;

/// The first rows of a table in an editable grid, whose changes are committed in one transaction.
class TableDataTab final : public BNThemedView {
    Q_OBJECT
public:
    TableDataTab(TableInfo table, std::shared_ptr<SQLDatabaseEngine> engine, QWidget *parent = nullptr);

    /// Null, or an engine for the same database. Rows that are shown stay, with their edits; else they are loaded.
    void setEngine(std::shared_ptr<SQLDatabaseEngine> engine);

    qsizetype changeCount() const;
    bool isCommitting() const { return m_isCommitting; }
    /// The connection was lost during the last commit, and the user has not decided yet.
    bool isOutcomeUnknown() const { return m_isOutcomeUnknown; }
    void stopCommit() { m_commitRequest.stop(); }

signals:
    void committingChanged(bool isCommitting);

private:
    enum Page { loadingPage, errorPage, rowsPage };

    QWidget *makeErrorPage();
    QWidget *makeRowsPage();
    void showPage(Page page);
    void showLoadError(const QString &message);
    /// Without an error it takes the earlier one away.
    void updateBar(const std::optional<QString> &commitError = {});
    void setCommitting(bool isCommitting);

    /// `added` are the values of rows that were added just now, and of which the last is selected.
    QCoro::Task<> loadRows(QList<QList<ColumnValue>> added = {});
    /// As many rows as are asked for, the newest first, of those that hold such values.
    QCoro::Task<QueryResult> fetchNewest(std::shared_ptr<SQLDatabaseEngine> engine, QList<QList<ColumnValue>> rows,
                                         std::stop_token stop);
    void discardChanges();
    QCoro::Task<> commitChanges();
    /// Asks whether the changes are in the table already. False when they are not to be committed now.
    QCoro::Task<bool> settleOutcome();
    /// The rows that a commit has left in the table, in place of the changes.
    QCoro::Task<> showSaved();
    void previewSQL();

    TableInfo m_table;
    std::shared_ptr<SQLDatabaseEngine> m_engine;
    QStackedLayout *m_pages;
    ProgressBarView *m_loadProgress;
    Label *m_loadError;
    DataGridViewController *m_grid;
    DataEditorBar *m_bar;
    DataTabCoordinator m_coordinator;
    LatestRequest m_loadRequest;
    LatestRequest m_commitRequest;
    /// The keys of rows that were added here and lie beyond the first ones. They go on being shown.
    QList<QList<ColumnValue>> m_rowsBeyond;
    bool m_hasMoreRows = false;
    bool m_isCommitting = false;
    bool m_wasCommitRefused = false;
    bool m_isOutcomeUnknown = false;
};
