#include "notebooks/CellRunner.h"

#include "editor/DestructiveQuestion.h"
#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "platform/waiting/Await.h"

#include <QWidget>

static constexpr auto afterFailure = "Nothing was run: the cell that you started before it did not succeed.";

CellRunner::CellRunner(NotebookSession session, QWidget *view) : QObject(view), m_session(session), m_view(view) { }

void CellRunner::run(const NotebookCell &cell, const QString &database, StillSo isTextSame)
{
    if (cell.type == CellType::markdown || cell.source.trimmed().isEmpty())
        return;
    const bool isUnnoticed = m_sinceFailure.isValid() && m_sinceFailure.elapsed() < timeToNotice.count();
    if (isUnnoticed && cell.id != m_lastFailedCell)
        refuse(cell.id, afterFailure);
    else
        launch(cell.type == CellType::sql ? runSQL(cell, isTextSame) : runMongoShell(cell, database, isTextSame));
}

void CellRunner::stop(const QString &cellId)
{
    forgetFrom(cellId);
    runsOf(cellId).run.stop();
}

void CellRunner::stopAll()
{
    m_starts.clear();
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
    return { isRunning ? runs.lastStarted : runs.lastFinished, isRunning,
             runs.awaitsAnswer ? "Waiting for your answer about another cell…" : runs.run.delay(), runs.refusal,
             runs.shownSource };
}

CellRunner::Runs &CellRunner::runsOf(const QString &cellId)
{
    const auto [place, isNew] = m_runs.try_emplace(cellId);
    if (isNew)
        connect(&place->second.run, &UserRun::phaseChanged, this, [this, cellId] { emit stateChanged(cellId); });
    return place->second;
}

void CellRunner::forgetFrom(const QString &cellId)
{
    m_starts.erase(std::ranges::find(m_starts, cellId, &CellStart::cellId), m_starts.end());
}

UserRun::Question CellRunner::questionInTurn(std::shared_ptr<CellStart> start, Confirmation confirm, StillSo isTextSame)
{
    return { [=, this](StillSo isStillSo) { return askInTurn(start, confirm, isStillSo); }, isTextSame };
}

QCoro::Task<bool> CellRunner::askInTurn(std::shared_ptr<CellStart> start, Confirmation confirm, StillSo isStillSo)
{
    forgetFrom(start->cellId); // which is asked about anew
    if (!m_starts.empty())
        start->follow(*m_starts.back());
    m_starts.push_back(start);
    if (!start->earlierAnswer().isFinished()) {
        showWaiting(start->cellId, true);
        co_await awaitFor(this, start->earlierAnswer());
        showWaiting(start->cellId, false);
    }
    const auto isWanted = [=] { return isStillSo() && !start->isDropped(); };
    const bool mayRun = isWanted() && co_await awaitFor(this, confirm(isWanted)) && isWanted();
    if (!mayRun && isWanted())
        refuse(start->cellId, "Nothing was run: you did not confirm the query.");
    start->noteAnswer();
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
    const auto start = std::make_shared<CellStart>(cell.id);
    const auto question = questionInTurn(start, confirm, isTextSame);
    const auto execute = [=, this](SQLDatabaseEngine &engine, std::stop_token stop) {
        noteStart(cell);
        return start->run(stop, [&](std::stop_token stop) { return engine.executeStatements(cell.source, stop); });
    };
    const auto report = co_await awaitFor(this, runsOf(cell.id).run.run(engine, { cell.source, question }, execute));
    // MySQL answers each statement apart. As with the other engines, a cell shows the last answer and counts all changes.
    auto answer = report.answer ? std::optional(asOneResult(*report.answer)) : std::nullopt;
    if (answer && !report.message.isEmpty())
        answer->warnings.add(report.message);
    finish(start, cell, connection, report, answer);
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
    const auto start = std::make_shared<CellStart>(cell.id);
    const auto question = questionInTurn(start, confirm, isTextSame);
    const auto execute = [=, this](MongoEngine &engine, std::stop_token stop) {
        noteStart(cell);
        return start->run(stop, [&](std::stop_token stop) { return engine.execute(*request, database, stop); });
    };
    const auto report = co_await awaitFor(this, runsOf(cell.id).run.run(engine, { cell.source, question }, execute));
    finish(start, cell, connection, report, report.answer);
}

void CellRunner::noteStart(const NotebookCell &cell)
{
    runsOf(cell.id).lastStarted = ++m_executionCounter;
    runsOf(cell.id).refusal.reset();
    emit stateChanged(cell.id);
    emit queryRan(cell.source);
}

void CellRunner::finish(const std::shared_ptr<CellStart> &start, const NotebookCell &cell, const QString &connection,
                        const RunReport<> &report, const std::optional<QueryResult> &answer)
{
    std::erase(m_starts, start);
    if (report.end != RunEnd::done)
        start->comeToNothing();
    if (report.end == RunEnd::refused && !report.message.isEmpty())
        return refuse(cell.id, report.message);
    if (start->isDropped() && (report.end == RunEnd::refused || report.end == RunEnd::stopped))
        return refuse(cell.id, afterFailure);
    if (report.end == RunEnd::refused)
        return;
    Runs &runs = runsOf(cell.id);
    if (report.end == RunEnd::stopped) {
        runs.refusal = report.message;
        return emit stateChanged(cell.id);
    }
    runs.lastFinished = runs.lastStarted;
    runs.shownSource = cell.source;
    runs.refusal.reset();
    CellResult result = answer ? CellResult::from(*answer) : CellResult::failure(report.message);
    result.connection = connection + (answer && !answer->database.isEmpty() ? " / " + answer->database : "");
    emit finished(cell, result);
    if (!answer) {
        noteFailure(cell.id);
        emit queryRan(cell.source, report.message);
    }
    emit stateChanged(cell.id);
}

void CellRunner::refuse(const QString &cellId, const QString &reason)
{
    runsOf(cellId).refusal = reason;
    noteFailure(cellId);
    emit stateChanged(cellId);
}

void CellRunner::noteFailure(const QString &cellId)
{
    m_lastFailedCell = cellId;
    m_sinceFailure.start();
}
