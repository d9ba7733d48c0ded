#pragma once

#include "model/DatabaseType.h"
#include "model/engine/QueryPlan.h"
#include "model/result/QueryResult.h"
#include "ui/look/BNThemedView.h"

#include <QElapsedTimer>
#include <QTimer>

class DataGridViewController;
class EmptyStateView;
class ErrorBannerView;
class ProgressBarView;
class QStackedWidget;
class ResultPickerBar;
class StatusBarView;

/// The area under a query editor: everything that a run can leave behind. It decides nothing about running.
class ResultsContainerVC final : public BNThemedView {
    Q_OBJECT
public:
    explicit ResultsContainerVC(QWidget *parent = nullptr);

    DataGridViewController &dataGrid() const { return *m_dataGrid; }

    /// What is shown stays until the outcome is there, but without its figures, its picker and an earlier error. Where
    /// nothing is shown yet, the pane says for how long the query has been running.
    /// `delay` says what it waits for.
    void showRunning(const QString &delay = {});
    /// Gives back what `showRunning` took: the outcome may be that the user has refused the rest.
    void endRunning();
    /// Lays a banner over what is shown or under way, and ends neither.
    void showRefusal(const QString &message);
    /// Shows the first one, and a picker when there are several. Does nothing without results. `name` tells what they
    /// are the results of, where the editor does not show it any more.
    void showStatementResults(const QList<SQLStatementResult> &results, bool reachedRowLimit = false,
                              const QString &name = {});
    /// Ends the progress and uncovers the grid with whatever it holds.
    void showGrid();

    /// Empties the grid and its figures, and leaves all else as it is.
    void clearRows();

    /// Lays a banner over what is shown, which gets back what `showRunning` took from it.
    void showError(const QString &message, const QString &detail = {});
    /// An error that is over with the next connect. All others stay until the user closes them or runs something.
    void showConnectionProblem(const QString &message, const QString &detail);
    void dismissConnectionProblem();
    /// The banner alone: the rows or the plan of an earlier run must not pass for this one's.
    void showFailedRun(const QString &message, const QString &detail = {}, bool isConnectionProblem = false);
    /// The same, but only a plan goes: nobody takes rows, or a table that is edited, for one.
    void showFailedPlan(const QString &message, const QString &detail = {}, bool isConnectionProblem = false);

    /// Takes over a view that stands in place of the grid: a plan, a table browser. Results, a failed run, `showGrid`
    /// and the next replacement delete it, so the caller asks first when it holds uncommitted work.
    void showReplacement(QWidget *view);
    void showPlan(const QueryPlanResult &plan, DatabaseType databaseType);
    /// Null when there is none.
    QWidget *replacement() const { return m_replacement; }

protected:
    bool eventFilter(QObject *grid, QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void settle();
    void showRunTime();
    void setStatementResults(const QList<SQLStatementResult> &results);
    void showStatement(int index);
    void showFigures();
    void placeOverlays();

    ResultPickerBar *m_picker;
    QStackedWidget *m_pages;
    EmptyStateView *m_emptyState;
    QWidget *m_gridPage;
    DataGridViewController *m_dataGrid;
    QWidget *m_replacement = nullptr;
    StatusBarView *m_statusBar;
    ErrorBannerView *m_errorBanner;
    ProgressBarView *m_progressBar;
    QList<SQLStatementResult> m_statementResults;
    int m_shownStatement = 0;
    bool m_reachedRowLimit = false;
    bool m_showsConnectionProblem = false;
    QString m_runName;
    QElapsedTimer m_sinceStart;
    QTimer m_second;
};
