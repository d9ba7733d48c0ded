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

/// `name` is empty for what the editor shows.
static void showSummary(ToastManager &toasts, const RunOutcome &outcome, const QString &name)
{
    const qsizetype count = outcome.results.size();
    RowCounts rows = outcome.totalRows();
    const QString warnings = std::exchange(rows.warnings, {}).text();
    const QString summary = (!name.isEmpty()  ? name
                                 : count == 1 ? "Query"
                                              : QString("%1 statements").arg(count))
        + " executed — " + rows.text();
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
            results().showConnectionProblem("Connection failed", info.error.isEmpty() ? "Unknown error" : info.error);
    });
    notifications().observe(brindleConnected, this, [this] { results().dismissConnectionProblem(); });
}

void SQLTabViewController::run(const QString &text)
{
    if (!refusesWhileCommitting())
        launch(runSQL(text));
}

void SQLTabViewController::showAndRun(const QString &sql)
{
    editor().setText(sql);
    m_chosenText = editor().text();
    run(sql);
}

bool SQLTabViewController::holdsTypedText() const
{
    const QString text = editor().text();
    return !text.trimmed().isEmpty() && text != m_chosenText;
}

void SQLTabViewController::explain(bool analyze)
{
    if (refusesWhileCommitting())
        return;
    if (const QString sql = editor().activeText().trimmed(); !sql.isEmpty())
        launch(runExplain(sql, analyze));
}

TabPayload SQLTabViewController::makePayload(const QString &text, int caret, bool hasRun) const
{
    return SQLPayload { .sqlText = text, .cursorOffset = caret, .hasRun = hasRun };
}

QCoro::Task<> SQLTabViewController::editTableData(TableInfo table)
{
    const auto questions = [this] { return lossQuestions(); };
    const QString undone = "“" + table.name + "” was not opened";
    if (!co_await awaitFor(this, agreeToAll(this, m_browsing.begin(), questions, undone)))
        co_return;
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected();
    auto *browser = new TableBrowserView(table, *connections().activeConnection(), sqlEngine);
    connect(&connections(), &ConnectionManager::activeSessionChanged, browser,
            [this, browser] { browser->setEngine(connections().activeConnection(), engine<SQLDatabaseEngine>()); });
    connect(browser, &TableBrowserView::committingChanged, this, &SQLTabViewController::setExecuting);
    results().showReplacement(browser);
    notifications().post(brindleAvailableCommandsChanged);
}

void SQLTabViewController::showNotConnected(const QString &advice)
{
    if (engine<DocumentDatabaseEngine>())
        results().showError("This tab runs SQL only", "For a MongoDB query tab, click “SQL” in the toolbar.");
    else if (connections().activeConnection())
        results().showConnectionProblem(
            "Not connected", "This tab belongs to “" + connectionName() + "”. Choose that in the sidebar first.");
    else
        results().showConnectionProblem("Not connected", advice);
}

void SQLTabViewController::stopExecution()
{
    if (TableBrowserView *browser = tableBrowser())
        browser->stop();
    QueryTabViewController::stopExecution();
}

bool SQLTabViewController::holdsUncommittedWork() const
{
    return tableBrowser() && tableBrowser()->hasUncommittedChanges();
}

QList<Question> SQLTabViewController::lossQuestions()
{
    return tableBrowser() ? tableBrowser()->discardQuestions(whereabouts()) : QList<Question>();
}

QList<Question> SQLTabViewController::closeQuestions() const
{
    return runQuestions() + QueryTabViewController::closeQuestions();
}

TableBrowserView *SQLTabViewController::tableBrowser() const
{
    return qobject_cast<TableBrowserView *>(results().replacement());
}

void SQLTabViewController::takeSchema()
{
    if (engine<SQLDatabaseEngine>() && connections().currentSchema())
        editor().setSchema(*connections().activePlace(), *connections().currentSchema());
}

/// Edits that the outcome would wipe away are asked about too. They stay until it begins.
QCoro::Task<bool> SQLTabViewController::mayRun(Confirmation ask, QString sql, StillSo isStillSo)
{
    co_return (!ask || co_await awaitFor(this, ask(this, sql, *connections().activeConnection(), isStillSo)))
        && co_await awaitFor(this, agreeToAll(this, isStillSo, [this] { return lossQuestions(); }, "Nothing was run"));
}

bool SQLTabViewController::refusesWhileCommitting()
{
    const bool isCommitting = tableBrowser() && tableBrowser()->isCommitting();
    if (isCommitting)
        showRefusal(UserRun::refusalWhileRunning);
    return isCommitting;
}

void SQLTabViewController::closeTableBrowser()
{
    if (!tableBrowser())
        return;
    if (tableBrowser()->isAncestorOf(window()->focusWidget()))
        editor().setFocus();
    tableBrowser()->disconnect(this);
    results().showGrid();
}

QCoro::Task<> SQLTabViewController::runSQL(QString sql)
{
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected();
    const RecordedRun run(*connections().activeConnection(), sql);
    const auto start = [this, run, sql](SQLDatabaseEngine &engine, std::stop_token stop) {
        closeTableBrowser();
        noteRun(sql);
        emit queryRan(sql);
        return run.start(engine, stop);
    };
    const auto ask = [=, this](StillSo isStillSo) { return mayRun(confirmIfDestructive, sql, isStillSo); };
    const StillSo isTextSame = whileTextIsSame();
    const UserRun::Question question { ask, isTextSame };
    const auto report = co_await awaitFor(this, userRun().run(sqlEngine, { sql, question }, start));
    if (report.answer) {
        RunOutcome outcome = run.outcomeOf(*report.answer);
        if (!report.message.isEmpty())
            outcome.results.first().result.warnings.add(report.message);
        results().showStatementResults(outcome.results, outcome.reachedRowLimit, nameOf(sql, isTextSame));
        showSummary(*m_toasts, outcome, nameOf(sql, isTextSame));
    } else if (report.end == RunEnd::refused) {
        showRefusal(report.message);
    } else {
        m_toasts->dismissAll(); // they would cover the error, and speak of success
        results().showFailedRun(report.message, nameOf(sql, isTextSame), report.isConnectionLost);
        if (report.end != RunEnd::stopped)
            emit queryRan(sql, report.message);
    }
    notifications().post(brindleAvailableCommandsChanged);
}

QCoro::Task<> SQLTabViewController::runExplain(QString sql, bool analyze)
{
    const auto sqlEngine = engine<SQLDatabaseEngine>();
    if (!sqlEngine)
        co_return showNotConnected("Connect to a database first.");
    if (SQLLexer::statements(sql, sqlEngine->databaseType()).size() > 1)
        co_return results().showFailedPlan("Explain failed", "Explain takes one statement at a time.");
    const StillSo isTextSame = whileTextIsSame();
    const auto start = [=, this](SQLDatabaseEngine &engine, std::stop_token stop) {
        closeTableBrowser();
        return analyze ? engine.analyzeReading(sql, stop) : engine.explain(sql, false, stop);
    };
    const auto askAboutLoss = [=, this](StillSo isStillSo) { return mayRun(nullptr, sql, isStillSo); };
    // MariaDB may run functions for a plan.
    const bool isReading = analyze || sqlEngine->databaseType() != DatabaseType::mysql;
    const QString command = analyze ? "EXPLAIN ANALYZE " : "EXPLAIN ";
    const UserRun::Request reading { command + sql, UserRun::Question { askAboutLoss, isTextSame }, isReading };
    auto report = co_await awaitFor(this, userRun().run(sqlEngine, reading, start));
    if (analyze && report.wouldChange) {
        const auto change
            = [=](SQLDatabaseEngine &engine, std::stop_token stop) { return engine.explain(sql, true, stop); };
        const auto ask = [=, this](StillSo isStillSo) { return mayRun(confirmAnalysis, sql, isStillSo); };
        const UserRun::Question question { ask, isTextSame };
        report = co_await awaitFor(this, userRun().run(sqlEngine, { sql, question }, change));
    }
    if (report.answer)
        results().showPlan(*report.answer, sqlEngine->databaseType());
    else if (report.end == RunEnd::refused)
        showRefusal(report.message);
    else
        results().showFailedPlan(QStringList { "Explain failed", nameOf(sql, isTextSame) }.join(' ').trimmed(),
                                 report.message, report.isConnectionLost);
    notifications().post(brindleAvailableCommandsChanged);
}
