#include "tabcontent/SQLTabViewController.h"

#include "editor/DestructiveQuestion.h"
#include "editor/QueryEditorViewController.h"
#include "model/NotificationNames.h"
#include "model/sql/SQLLexer.h"
#include "platform/waiting/Await.h"
#include "platform/text/TimeText.h"
#include "tabcontent/RecordedRun.h"
#include "tabcontent/results/ResultsContainerVC.h"
#include "tabcontent/results/StatusBarView.h"
#include "tablemode/browser/TableBrowserView.h"
#include "ui/feedback/ToastManager.h"

static void showSummary(ToastManager &toasts, const RunOutcome &outcome)
{
    const qsizetype count = outcome.results.size();
    RowCounts rows = outcome.totalRows();
    const QString warnings = std::exchange(rows.warnings, {}).text();
    const QString summary = (count == 1 ? "Query" : QString("%1 statements").arg(count)) + " executed — " + rows.text();
    if (warnings.isEmpty())
        toasts.show(summary, durationText(outcome.totalTime()));
    else
        toasts.show(warnings, summary, ToastStyle::info);
}

SQLTabViewController::SQLTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
    : QueryTabViewController(tab, tabs, connections, EditorLanguage::sql),
      m_toasts(new ToastManager(&results(), ToastManager::Reach::alsoViewsWithin))
{
    const auto saved = payload<SQLPayload>();
    restoreText(saved.sqlText, saved.cursorOffset, saved.hasRun);
    takeSchema();
    connect(&connections, &ConnectionManager::currentSchemaChanged, this, &SQLTabViewController::takeSchema);
    notifications().observe(brindleConnectionFailed, this, [this](const ConnectionFailedInfo &info) {
        if (isVisible() && !this->connections().activeConnection())
            results().showError("Connection failed", info.error.isEmpty() ? "Unknown error" : info.error);
    });
    notifications().observe(brindleConnected, this, [this] { results().dismissError(); });
}

void SQLTabViewController::run(const QString &text) { launch(runSQL(text)); }

void SQLTabViewController::explain(bool analyze)
{
    if (const QString sql = editor().text().trimmed(); !sql.isEmpty())
        launch(runExplain(sql, analyze));
}

TabPayload SQLTabViewController::makePayload(const QString &text, int caret, bool hasRun) const
{
    return SQLPayload { .sqlText = text, .cursorOffset = caret, .hasRun = hasRun };
}

QCoro::Task<> SQLTabViewController::editTableData(TableInfo table)
{
    if (!co_await awaitFor(this, confirmClose()))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected();
    auto *browser = new TableBrowserView(table, *connections().activeConnection(), sqlEngine);
    connect(&connections(), &ConnectionManager::activeSessionChanged, browser,
            [this, browser] { browser->setEngine(connections().activeConnection(), engine<SQLDatabaseEngine>()); });
    connect(browser, &TableBrowserView::committingChanged, this,
            [this, running = std::shared_ptr<const void>()](bool isCommitting) mutable {
                running = isCommitting ? this->connections().noteRunningScript({}) : nullptr;
                setExecuting(isCommitting);
            });
    results().showReplacement(browser);
    notifications().post(brindleAvailableCommandsChanged);
}

void SQLTabViewController::showNotConnected(const QString &advice)
{
    if (engine<DocumentDatabaseEngine>())
        results().showError("This tab runs SQL only", "For a MongoDB query tab, click “SQL” in the toolbar.");
    else
        results().showError("Not connected", advice);
}

void SQLTabViewController::stopExecution()
{
    if (TableBrowserView *browser = tableBrowser())
        browser->stopCommit();
    QueryTabViewController::stopExecution();
}

bool SQLTabViewController::holdsUncommittedWork() const
{
    return tableBrowser() && tableBrowser()->hasUncommittedChanges();
}

QCoro::Task<bool> SQLTabViewController::confirmClose()
{
    co_return !tableBrowser() || co_await tableBrowser()->confirmDiscard(whereabouts());
}

QList<TabViewController::CloseWarning> SQLTabViewController::closeWarnings() const
{
    return warningOfRun() + QueryTabViewController::closeWarnings();
}

TableBrowserView *SQLTabViewController::tableBrowser() const
{
    return qobject_cast<TableBrowserView *>(results().replacement());
}

void SQLTabViewController::takeSchema()
{
    if (engine<SQLDatabaseEngine>() && connections().currentSchema())
        editor().setSchema(*connections().activeConnection(), *connections().currentSchema());
}

QCoro::Task<bool> SQLTabViewController::confirm(Question ask, QString sql)
{
    const auto askedAbout = engine<SQLDatabaseEngine>();
    if (askedAbout && !co_await awaitFor(this, ask(this, sql, *connections().activeConnection())))
        co_return false;
    co_return isStillConnectedTo(askedAbout);
}

/// After a question. A connect that was under way may have ended meanwhile, and an edited connection may lead to
/// another server.
bool SQLTabViewController::isStillConnectedTo(const std::shared_ptr<SQLDatabaseEngine> &askedAbout)
{
    if (!engine<SQLDatabaseEngine>() || engine<SQLDatabaseEngine>() == askedAbout)
        return true;
    results().showError("Nothing was run", "The connection was opened anew while you were asked.");
    return false;
}

/// Before a run, so that no edit is made which the outcome would wipe away. False when the user keeps the edits.
QCoro::Task<bool> SQLTabViewController::closeTableBrowser()
{
    const auto askedAbout = engine<SQLDatabaseEngine>();
    if (!tableBrowser() || !askedAbout)
        co_return true;
    if (!co_await awaitFor(this, confirmClose()) || !isStillConnectedTo(askedAbout))
        co_return false;
    stopExecution();
    if (tableBrowser())
        tableBrowser()->disconnect(this);
    results().showGrid();
    co_return true;
}

/// The end of a stopped request must not disturb what the user has begun since.
bool SQLTabViewController::hasMovedOnFrom(const std::stop_token &request) const
{
    return request.stop_requested() && (isExecuting() || tableBrowser());
}

QCoro::Task<> SQLTabViewController::runSQL(QString sql)
{
    if (!co_await awaitFor(this, confirm(confirmIfDestructive, sql)) || !co_await awaitFor(this, closeTableBrowser()))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected();

    const auto stop = beginExecution();
    const auto running = connections().noteRunningScript(stop);
    noteRun(sql);
    emit queryRan(sql);
    try {
        const RunOutcome outcome
            = co_await awaitFor(this, runAndRecord(sqlEngine, *connections().activeConnection(), sql, stop));
        if (!hasMovedOnFrom(stop))
            results().showStatementResults(outcome.results, outcome.reachedRowLimit);
        showSummary(*m_toasts, outcome);
    } catch (const std::exception &error) {
        m_toasts->dismissAll(); // they would cover the error, and speak of success
        if (!hasMovedOnFrom(stop))
            results().showFailedRun(errorMessage(error));
        if (!isCancellation(error))
            emit queryRan(sql, errorMessage(error));
    }
    endExecution(stop);
    // Also after a failure: the statements before it may have taken effect.
    launch(connections().refreshSchemaAfter(sql));
}

QCoro::Task<> SQLTabViewController::runExplain(QString sql, bool analyze)
{
    if (engine<SQLDatabaseEngine>() && SQLLexer::statements(sql, connections().activeConnection()->type).size() > 1)
        co_return results().showError("Explain failed", "Explain takes one statement at a time.");
    if ((analyze && !co_await awaitFor(this, confirm(confirmAnalysis, sql)))
        || !co_await awaitFor(this, closeTableBrowser()))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected("Connect to a database first.");

    const auto stop = beginExecution();
    const auto running = connections().noteRunningScript(stop);
    try {
        const QueryPlanResult plan = co_await awaitFor(this, sqlEngine->explain(sql, analyze, stop));
        if (!hasMovedOnFrom(stop))
            results().showPlan(plan, sqlEngine->databaseType());
    } catch (const std::exception &error) {
        if (!hasMovedOnFrom(stop))
            results().showError("Explain failed", errorMessage(error));
    }
    endExecution(stop);
}
