#include "notebooks/CellRunner.h"

#include "editor/DestructiveQuestion.h"
#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "platform/waiting/Await.h"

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
             runs.run.delay(),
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

QCoro::Task<> CellRunner::runSQL(NotebookCell cell, StillSo isTextSame)
{
    const auto engine = m_session.engine<SQLDatabaseEngine>();
    if (!engine)
        co_return refuse(cell.id,
                         m_session.isMongo() ? "MongoDB runs no SQL. Use a Mongo Shell cell."
                                             : "No active database connection.");
    const QString connection = m_session.sourceName();
    const auto ask = [=, this](StillSo isStillSo) {
        return confirmIfDestructive(m_view, cell.source, *m_session.connection(), isStillSo);
    };
    const UserRun::Question question { ask, isTextSame };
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
    const auto ask = [=, this](StillSo isStillSo) {
        return confirmIfDestructive(m_view, *request, cell.source, *m_session.connection(), isStillSo);
    };
    const UserRun::Question question { ask, isTextSame };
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
