#include "tabcontent/SQLTabViewController.h"

#include "editor/QueryEditorViewController.h"
#include "model/DestructiveSQL.h"
#include "model/NotificationNames.h"
#include "model/SQLLexer.h"
#include "model/UserSettings.h"
#include "platform/Await.h"
#include "tabcontent/RecordedRun.h"
#include "tabcontent/ResultsContainerVC.h"
#include "tabcontent/StatusBarView.h"
#include "ui/Alerts.h"
#include "ui/ToastManager.h"

SQLTabViewController::SQLTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections)
    : QueryTabViewController(tab, tabs, connections, EditorLanguage::sql),
      m_toasts(new ToastManager(&results()))
{
    const auto saved = payload<SQLPayload>();
    restoreText(saved.sqlText, saved.cursorOffset);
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

TabPayload SQLTabViewController::makePayload(const QString &text, int caret) const
{
    return SQLPayload { text, caret };
}

void SQLTabViewController::takeSchema()
{
    if (engine<SQLDatabaseEngine>() && connections().currentSchema())
        editor().setSchema(*connections().activeConnection(), *connections().currentSchema());
}

QCoro::Task<bool> SQLTabViewController::confirmRun(QString sql)
{
    if (!engine<SQLDatabaseEngine>() || !settings().value(UserSettings::confirmDestructiveQueries))
        co_return true;
    const Connection connection = *connections().activeConnection();
    const auto keyword = destructiveKeyword(sql, connection.type);
    if (!keyword)
        co_return true;
    const QString explanation
        = QString("It contains %1 and runs on “%2”. This may not be possible to undo.").arg(*keyword, connection.name);
    co_return co_await awaitFor(this, confirmDestructive(this, "Run a destructive query?", explanation, "Run"));
}

QCoro::Task<> SQLTabViewController::runSQL(QString sql)
{
    if (!co_await awaitFor(this, confirmRun(sql)))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine) {
        results().showError("Not connected", "Connect to a database first using the sidebar.");
        co_return;
    }
    const auto stop = beginExecution();
    try {
        showOutcome(co_await awaitFor(this, runAndRecord(sqlEngine, *connections().activeConnection(), sql, stop)));
    } catch (const std::exception &error) {
        const bool isOvertaken = stop.stop_requested() && isExecuting();
        if (!isOvertaken)
            results().showFailedRun(errorMessage(error));
    }
    endExecution(stop);
}

QCoro::Task<> SQLTabViewController::runExplain(QString sql, bool analyze)
{
    // To be analysed, a statement really runs.
    if (!co_await awaitFor(this, confirmRun(analyze ? sql : QString())))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine) {
        results().showError("Not connected", "Connect to a database first.");
        co_return;
    }
    if (SQLLexer::statements(sql, sqlEngine->databaseType()).size() > 1) {
        results().showError("Explain failed", "Explain takes one statement at a time.");
        co_return;
    }
    const auto stop = beginExecution();
    try {
        const QueryPlanResult plan = co_await awaitFor(this, sqlEngine->explain(sql, analyze, stop));
        results().showPlan(plan, sqlEngine->databaseType());
    } catch (const std::exception &error) {
        const bool isOvertaken = stop.stop_requested() && isExecuting();
        if (!isOvertaken)
            results().showError("Explain failed", errorMessage(error));
    }
    endExecution(stop);
}

void SQLTabViewController::showOutcome(const RunOutcome &outcome)
{
    results().showStatementResults(outcome.results, outcome.reachedRowLimit);
    const QString title = outcome.results.size() == 1
        ? "Query executed — " + rowCountText(outcome.totalRows())
        : QString("%1 statements executed — %2 rows").arg(outcome.results.size()).arg(outcome.totalRows());
    m_toasts->show(title, executionTimeText(outcome.totalTime()));
}
