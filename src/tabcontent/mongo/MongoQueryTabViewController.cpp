#include "tabcontent/mongo/MongoQueryTabViewController.h"

#include "editor/DestructiveQuestion.h"
#include "editor/QueryEditorViewController.h"
#include "editor/completion/MongoAutoCompleteController.h"
#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoFormatter.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "tabcontent/mongo/MongoTabTexts.h"
#include "tabcontent/results/ResultsContainerVC.h"

#include <QLayout>
#include <QMenu>

static constexpr const char *formatFailurePrefix = "Cannot format: ";

MongoQueryTabViewController::MongoQueryTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                                         ConnectionManager &connections)
    : QueryTabViewController(tab, tabs, connections, EditorLanguage::mongoShell),
      m_footer(new MongoQueryFooterView)
{
    const auto saved = payload<MongoQueryPayload>();
    restoreText(saved.text, saved.cursorOffset, saved.hasRun);
    m_state.selectedDatabase = saved.currentDatabase;
    m_footer->setState(m_state);
    layout()->addWidget(m_footer);

    connect(m_footer, &MongoQueryFooterView::databasePicked, this, &MongoQueryTabViewController::selectDatabase);
    connect(m_footer, &MongoQueryFooterView::refreshRequested, this, [this] { launch(refreshDatabases()); });
    connect(&editor(), &QueryEditorViewController::contextMenuOpening, this,
            &MongoQueryTabViewController::addExplainItems);
}

void MongoQueryTabViewController::loadQuery(const QString &text, const QString &database)
{
    restoreText(text, text.size(), /* hasRun */ false);
    selectDatabase(database);
}

void MongoQueryTabViewController::didAppear()
{
    QueryTabViewController::didAppear();
    editor().mongoAutoComplete().capabilities = capabilities();
    if (m_state.databases.isEmpty() || m_showsConnectionProblem)
        launch(refreshDatabases());
}

void MongoQueryTabViewController::showProgress()
{
    QueryTabViewController::showProgress();
    if (userRun().isRunning())
        setStatus(userRun().delay().isEmpty() ? "Running…" : userRun().delay());
}

void MongoQueryTabViewController::run(const QString &text)
{
    if (const auto request = sendableRequest(text))
        launch(runRequest(*request, text));
}

void MongoQueryTabViewController::explain(bool analyze)
{
    explainActiveText(analyze ? ExplainVerbosity::executionStats : ExplainVerbosity::queryPlanner);
}

void MongoQueryTabViewController::formatQuery()
{
    try {
        editor().formatQuery();
        if (m_state.status.startsWith(formatFailurePrefix))
            setStatus({});
    } catch (const MongoFormatterError &error) {
        setStatus(formatFailurePrefix + error.message(), StatusKind::error);
    }
}

bool MongoQueryTabViewController::accepts(Command command) const
{
    switch (command) {
    case Command::explain: return canExplain(ExplainVerbosity::queryPlanner);
    case Command::explainAnalyze: return canExplain(ExplainVerbosity::executionStats);
    default: return QueryTabViewController::accepts(command);
    }
}

TabPayload MongoQueryTabViewController::makePayload(const QString &text, int caret, bool hasRun) const
{
    return MongoQueryPayload {
        .text = text, .cursorOffset = caret, .currentDatabase = m_state.selectedDatabase, .hasRun = hasRun
    };
}

MongoCapabilities MongoQueryTabViewController::capabilities() const
{
    const auto mongo = engine<MongoEngine>();
    return mongo ? mongo->capabilities() : MongoCapabilities {};
}

bool MongoQueryTabViewController::canExplain(ExplainVerbosity verbosity) const
{
    return verbosity == ExplainVerbosity::queryPlanner || capabilities().supports({ .major = 3 });
}

void MongoQueryTabViewController::explainActiveText(ExplainVerbosity verbosity)
{
    const QString text = editor().activeText();
    if (!canExplain(verbosity) || text.trimmed().isEmpty())
        return;
    if (const auto request = sendableRequest(text))
        launch(explainRequest(*request, verbosity));
}

void MongoQueryTabViewController::addExplainItems(QMenu &menu)
{
    const auto addItem = [&](const QString &title, const QString &keys, ExplainVerbosity verbosity) {
        menu.addAction(title + '\t' + keys, this, [this, verbosity] { explainActiveText(verbosity); })
            ->setEnabled(canExplain(verbosity));
    };
    menu.addSeparator();
    addItem("Explain Query Planner", shortcutText(Command::explain), ExplainVerbosity::queryPlanner);
    addItem("Explain Execution Stats", shortcutText(Command::explainAnalyze), ExplainVerbosity::executionStats);
    addItem("Explain All Plans Execution", {}, ExplainVerbosity::allPlansExecution);
}

std::optional<MongoRequest> MongoQueryTabViewController::sendableRequest(const QString &text)
{
    if (!engine<MongoEngine>()) {
        showConnectionProblem(missingEngineText(connections(), connectionId()));
        return std::nullopt;
    }
    if (m_state.selectedDatabase.isEmpty()) {
        setStatus("Pick a target database first", StatusKind::error);
        return std::nullopt;
    }
    try {
        return MongoShellParser::parse(text.trimmed());
    } catch (const MongoShellParserError &error) {
        results().showGrid();
        results().clearRows();
        m_shownDatabase.clear();
        setStatus(withWarningSign(error.message()), StatusKind::error);
        emit queryRan(text, error.message());
        return std::nullopt;
    }
}

void MongoQueryTabViewController::warnOfMissingStages(const MongoRequest &request)
{
    for (const auto &[stage, requiredVersion] : MongoShellParser::aggregateStageWarnings(request)) {
        if (!capabilities().supports(MongoServerVersion::parse(requiredVersion).value()))
            return setStatus(withWarningSign(stage + " requires MongoDB " + requiredVersion + '+'),
                             StatusKind::warning);
    }
}

QCoro::Task<> MongoQueryTabViewController::runRequest(MongoRequest request, QString text)
{
    const auto ask = [=, this](StillSo isStillSo) {
        return confirmIfDestructive(this, request, text, *connections().activeConnection(), isStillSo);
    };
    const StillSo isTextSame = whileTextIsSame();
    const UserRun::Question question { ask, isTextSame };
    const QString database = m_state.selectedDatabase;
    const auto start = [=, this](MongoEngine &engine, std::stop_token stop) {
        noteRun(text);
        emit queryRan(text);
        warnOfMissingStages(request);
        return engine.execute(request, database, stop);
    };
    const auto report = co_await awaitFor(this, userRun().run(engine<MongoEngine>(), { text, question }, start));
    if (report.answer) {
        results().showStatementResults({ { text, *report.answer } },
                                       MongoEngine::hasCutRows(request, report.answer->rowCount),
                                       nameOf(text, isTextSame));
        m_shownDatabase = database;
        showOrigin();
    } else if (!showUnfinished(report)) {
        results().showFailedRun(report.message, nameOf(text, isTextSame));
        m_shownDatabase.clear();
        emit queryRan(text, report.message);
    }
    notifications().post(brindleAvailableCommandsChanged);
}

QCoro::Task<> MongoQueryTabViewController::explainRequest(MongoRequest request, ExplainVerbosity verbosity)
{
    const QString database = m_state.selectedDatabase;
    const auto start = [=, this](MongoEngine &engine, std::stop_token stop) {
        setStatus("Explaining…");
        return engine.explain(request, database, verbosity, stop);
    };
    const QString text = editor().activeText();
    const StillSo isTextSame = whileTextIsSame();
    const UserRun::Request run { .text = "explain " + text, .isReading = true };
    const auto report = co_await awaitFor(this, userRun().run(engine<MongoEngine>(), run, start));
    if (report.answer) {
        results().showPlan(*report.answer, DatabaseType::mongodb);
        m_shownDatabase = database;
        showOrigin();
    } else if (!showUnfinished(report)) {
        results().showFailedPlan(report.message, nameOf(text, isTextSame));
    }
    notifications().post(brindleAvailableCommandsChanged);
}

/// The status of what has given no answer. False when it failed, which the results are to show as well.
bool MongoQueryTabViewController::showUnfinished(const RunReport<> &report)
{
    if (report.end == RunEnd::refused) {
        showRefusal(report.message);
        return true;
    }
    if (report.end == RunEnd::stopped) {
        setStatus(report.message);
        results().showGrid();
        return true;
    }
    setStatus(withWarningSign(report.message), StatusKind::error);
    return false;
}

void MongoQueryTabViewController::selectDatabase(const QString &name)
{
    m_state.selectedDatabase = name;
    m_footer->setState(m_state);
    if (!m_shownDatabase.isEmpty() && !userRun().isRunning())
        showOrigin();
    saveText();
    launch(refreshCollections());
}

void MongoQueryTabViewController::showOrigin()
{
    setStatus(m_shownDatabase == m_state.selectedDatabase ? QString() : "The result is from “" + m_shownDatabase + "”");
}

QCoro::Task<> MongoQueryTabViewController::refreshDatabases()
{
    const auto mongo = engine<MongoEngine>();
    if (!mongo)
        co_return showConnectionProblem(missingEngineText(connections(), connectionId()), StatusKind::neutral);

    const auto stop = m_databasesRequest.begin();
    m_state.isRefreshing = true;
    m_footer->setState(m_state);
    try {
        const QStringList databases = co_await awaitFor(this, mongo->listDatabases(stop));
        if (stop.stop_requested())
            co_return;
        m_state.isRefreshing = false;
        m_state.databases = databases;
        if (m_showsConnectionProblem)
            setStatus({});
        selectDatabase(m_state.selectedDatabase.isEmpty() ? firstDatabase() : m_state.selectedDatabase);
    } catch (const std::exception &error) {
        if (stop.stop_requested())
            co_return;
        m_state.isRefreshing = false;
        showConnectionProblem(errorMessage(error));
    }
}

/// That of the connection, as in the shell. One may log in to a database that holds only the users.
QString MongoQueryTabViewController::firstDatabase() const
{
    const auto &connection = connections().activeConnection();
    const bool isListed = connection && m_state.databases.contains(connection->database);
    return isListed ? connection->database : m_state.databases.value(0);
}

QCoro::Task<> MongoQueryTabViewController::refreshCollections()
{
    const auto stop = m_collectionsRequest.begin();
    editor().mongoAutoComplete().availableCollections.clear();
    const auto mongo = engine<MongoEngine>();
    if (!mongo || m_state.selectedDatabase.isEmpty())
        co_return;
    try {
        const auto collections = co_await awaitFor(this, mongo->listCollections(m_state.selectedDatabase, stop));
        if (stop.stop_requested())
            co_return;
        for (const MongoCollectionEntry &collection : collections)
            editor().mongoAutoComplete().availableCollections.append(collection.name);
    } catch (const Error &error) {
        if (!error.isCancellation())
            logError("MongoQueryTab", "Could not list the collections for completion: " + error.message());
    }
}

void MongoQueryTabViewController::setStatus(const QString &text, StatusKind kind)
{
    m_showsConnectionProblem = false;
    m_state.status = text;
    m_state.statusKind = kind;
    m_footer->setState(m_state);
}

void MongoQueryTabViewController::showConnectionProblem(const QString &text, StatusKind kind)
{
    setStatus(text, kind);
    m_showsConnectionProblem = true;
}
