#pragma once

#include "model/engine/UserRun.h"
#include "platform/waiting/LatestRequest.h"
#include "tablemode/browser/DataTabCoordinator.h"
#include "ui/look/BNThemedView.h"
#include "ui/overlays/Questions.h"

#include <QCoroTask>

class DataEditorBar;
class Label;
class ProgressBarView;
class QStackedLayout;

/// The first rows of a table in an editable grid, whose changes are committed in one transaction.
///
/// The rows stay editable while that runs. Once the server has committed, the changes are saved, whatever becomes of
/// reading the table anew.
class TableDataTab final : public BNThemedView {
    Q_OBJECT
public:
    TableDataTab(TableInfo table, std::shared_ptr<SQLDatabaseEngine> engine, QWidget *parent = nullptr);

    /// Null, or an engine for the same database. Rows that are shown stay, with their edits; else they are loaded.
    void setEngine(std::shared_ptr<SQLDatabaseEngine> engine);

    qsizetype changeCount() const;
    /// See `TableBrowserView`.
    QList<Question> discardQuestions(const QString &addition = {}) const;
    bool isCommitting() const { return m_state == State::committing; }
    /// Of the commit, or of the loading.
    void stop();

signals:
    void committingChanged(bool isCommitting);

private:
    enum class State {
        editing,
        committing,
        /// The rows may hold newer values than those that are shown.
        refused,
        /// The commit may have saved all, some or none of it, and the user has not decided yet.
        outcomeUnknown,
    };
    enum Page { loadingPage, errorPage, rowsPage };

    QWidget *makeErrorPage();
    QWidget *makeRowsPage();
    void showPage(Page page);
    void showLoadError(const QString &message);
    /// Without an error it takes the earlier one away.
    void updateBar(const std::optional<QString> &commitError = {}, const QString &commitNote = {});
    void setState(State state);

    QCoro::Task<> loadRows();
    /// What is shown stays in sight, and stays altogether if the user goes on editing.
    QCoro::Task<> readAnew(QString commitNote);
    /// The first rows of the table, and behind them those that are shown already and lie further on.
    QCoro::Task<QueryResult> fetchRows(std::shared_ptr<SQLDatabaseEngine> engine, std::stop_token stop);
    void showRows(const QueryResult &rows, const SQLDatabaseEngine &engine);

    QCoro::Task<> discardChanges();
    QCoro::Task<> commitChanges();
    QCoro::Task<> findLostRows();
    /// What the table holds in the place of the rows of which the commit was refused. Nothing where that cannot be read.
    QCoro::Task<std::optional<QueryResult>> fetchRefusedRows();
    /// Asks whether the changes are in the table already. False when they are not to be committed now.
    QCoro::Task<bool> settleOutcome();
    /// Those that tell whether the changes were saved.
    QCoro::Task<QueryResult> fetchTellingRows();
    void showSaved();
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
    LatestRequest m_discarding;
    UserRun m_commit;
    bool m_hasMoreRows = false;
    State m_state = State::editing;
    bool m_barNamesLostLine = false;
};
