#include "notebooks/CellRunner.h"

#include "editor/DestructiveQuestion.h"
#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "platform/waiting/Await.h"

#include <QPromise>
#include <QScopeGuard>
#include <QWidget>

CellRunner::CellRunner(NotebookSession session, QWidget *view) : QObject(view), m_session(session), m_view(view) { }

void CellRunner::run(const NotebookCell &cell, const QString &database, StillSo isTextSame)
{
    if (cell.type != CellType::markdown && !cell.source.trimmed().isEmpty())
        launch(cell.type == CellType::sql ? runSQL(cell, isTextSame) : runMongoShell(cell, database, isTextSame));
}

void CellRunner::stop(const QString &cellId) { runsOf(cellId).run.stop(); }

void CellRunner::stopAll()
{
    for (auto &[cellId, runs] : m_runs)
        runs.run.stop();
}

bool CellRunner::isRunning() const
{
    return std::ranges::any_of(m_runs, [](const auto &each) { return each.second.run.isRunning(); });
}

CellRunState CellRunner::stateOf(const QString &cellId) const
{
    const auto found = m_runs.find(cellId);
    if (found == m_runs.end())
        return {};
    const Runs &runs = found->second;
    const bool isRunning = runs.run.isRunning();
    return { isRunning ? runs.lastStarted : runs.lastFinished,
             isRunning,
             runs.awaitsAnswer ? "Waiting for your answer about another cell…" : runs.run.delay(),
             runs.refusal,
             runs.shownSource,
             runs.wasStopped };
}

CellRunner::Runs &CellRunner::runsOf(const QString &cellId)
{
    const auto [place, isNew] = m_runs.try_emplace(cellId);
    if (isNew)
        connect(&place->second.run, &UserRun::phaseChanged, this, [this, cellId] { emit stateChanged(cellId); });
    return place->second;
}

UserRun::Question CellRunner::questionInTurn(const QString &cellId, Confirmation confirm, StillSo isTextSame)
{
    return { [=, this](StillSo isStillSo) { return askInTurn(cellId, confirm, isStillSo); }, isTextSame };
}

QCoro::Task<bool> CellRunner::askInTurn(QString cellId, Confirmation confirm, StillSo isStillSo)
{
    bool mayRun = false;
    QPromise<bool> answer;
    answer.start();
    const auto end = qScopeGuard([&] {
        answer.addResult(mayRun);
        answer.finish();
    });
    const QFuture<bool> earlier = std::exchange(m_lastAnswer, answer.future());
    if (!earlier.isFinished()) {
        const bool isAskedAnew = m_askedCellId == cellId;
        showWaiting(cellId, !isAskedAnew);
        const bool hasEarlierRun = co_await awaitFor(this, earlier);
        showWaiting(cellId, false);
        if (!hasEarlierRun && !isAskedAnew) {
            if (isStillSo())
                refuse(cellId, "Nothing was run: the cell that you started before it was not run.");
            co_return false;
        }
    }
    m_askedCellId = cellId;
    mayRun = co_await awaitFor(this, confirm(isStillSo));
    m_askedCellId.clear();
    co_return mayRun;
}

void CellRunner::showWaiting(const QString &cellId, bool awaitsAnswer)
{
    runsOf(cellId).awaitsAnswer = awaitsAnswer;
    runsOf(cellId).refusal.reset();
    emit stateChanged(cellId);
}

QCoro::Task<> CellRunner::runSQL(NotebookCell cell, StillSo isTextSame)
{
    const auto engine = m_session.engine<SQLDatabaseEngine>();
    if (!engine)
        co_return refuse(cell.id,
                         m_session.isMongo() ? "MongoDB runs no SQL. Use a Mongo Shell cell."
                                             : "No active database connection.");
    const QString connection = m_session.sourceName();
    const auto confirm = [=, this, asked = *m_session.connection()](StillSo isStillSo) {
        return confirmIfDestructive(m_view, cell.source, asked, isStillSo);
    };
    const auto question = questionInTurn(cell.id, confirm, isTextSame);
    const auto start = [=, this](SQLDatabaseEngine &engine, std::stop_token stop) {
        noteStart(cell);
        return engine.executeStatements(cell.source, stop);
    };
    const auto report = co_await awaitFor(this, runsOf(cell.id).run.run(engine, { cell.source, question }, start));
    // MySQL answers each statement apart. As with the other engines, a cell shows the last answer and counts all changes.
    finish(cell, connection, report, report.answer ? std::optional(asOneResult(*report.answer)) : std::nullopt);
}

QCoro::Task<> CellRunner::runMongoShell(NotebookCell cell, QString database, StillSo isTextSame)
{
    const auto engine = m_session.engine<MongoEngine>();
    if (!engine)
        co_return refuse(cell.id, "No active Mongo connection.");
    if (database.isEmpty())
        co_return refuse(cell.id, "No database selected. Pick one from the notebook toolbar.");
    std::optional<MongoRequest> request;
    try {
        request = MongoShellParser::parse(cell.source);
    } catch (const MongoShellParserError &error) {
        refuse(cell.id, error.message());
        co_return emit queryRan(cell.source, error.message());
    }
    const QString connection = m_session.sourceName();
    const auto confirm = [=, this, asked = *m_session.connection()](StillSo isStillSo) {
        return confirmIfDestructive(m_view, *request, cell.source, asked, isStillSo);
    };
    const auto question = questionInTurn(cell.id, confirm, isTextSame);
    const auto start = [=, this](MongoEngine &engine, std::stop_token stop) {
        noteStart(cell);
        return engine.execute(*request, database, stop);
    };
    const auto report = co_await awaitFor(this, runsOf(cell.id).run.run(engine, { cell.source, question }, start));
    finish(cell, connection, report, report.answer);
}

void CellRunner::noteStart(const NotebookCell &cell)
{
    runsOf(cell.id).lastStarted = ++m_executionCounter;
    runsOf(cell.id).refusal.reset();
    runsOf(cell.id).wasStopped = false;
    emit stateChanged(cell.id);
    emit queryRan(cell.source);
}

void CellRunner::finish(const NotebookCell &cell, const QString &connection, const RunReport<> &report,
                        const std::optional<QueryResult> &answer)
{
    if (report.end == RunEnd::refused) {
        if (!report.message.isEmpty())
            refuse(cell.id, report.message);
        return;
    }
    Runs &runs = runsOf(cell.id);
    if (report.end == RunEnd::stopped) {
        runs.wasStopped = true;
        return emit stateChanged(cell.id);
    }
    runs.lastFinished = runs.lastStarted;
    runs.shownSource = cell.source;
    runs.refusal.reset();
    CellResult result = answer ? CellResult::from(*answer) : CellResult::failure(report.message);
    result.connection = connection + (answer && !answer->database.isEmpty() ? " / " + answer->database : "");
    emit finished(cell, result);
    if (!answer)
        emit queryRan(cell.source, report.message);
    emit stateChanged(cell.id);
}

void CellRunner::refuse(const QString &cellId, const QString &reason)
{
    runsOf(cellId).refusal = reason;
    emit stateChanged(cellId);
}
