#include "grid/search/GridSearch.h"

#include "grid/BackgroundWork.h"
#include "grid/DataGridModel.h"

GridSearch::GridSearch(const DataGridModel *model, QWidget *grid)
    : QObject(grid),
      m_model(model),
      m_work(new BackgroundWork("Searching…", grid))
{
    connect(model, &DataGridModel::contentChanged, this, [this] {
        if (m_query.isEmpty())
            return;
        setMatches({});
        launch(findMatches(false));
    });
    connect(m_work, &BackgroundWork::stoppedByUser, this, [this] { search({}); });
}

void GridSearch::search(const QString &query)
{
    m_query = query;
    launch(findMatches(true));
}

QCoro::Task<> GridSearch::findMatches(bool stepsToFirst)
{
    if (m_query.isEmpty() || !m_model->result()) {
        m_work->stop();
        setMatches({});
        co_return;
    }
    CellMatches::Search search { m_query, m_model->result()->rows, m_model->order() };
    if (m_model->pendingChanges())
        search.changes = *m_model->pendingChanges();
    auto matches = co_await awaitFor(
        this, m_work->run([search](WorkProgress &progress) { return CellMatches::find(search, progress); }));
    if (!matches)
        co_return;
    setMatches(std::move(*matches));
    if (stepsToFirst && m_matches.count())
        emit steppedTo(int(m_current.row), m_current.col);
}

void GridSearch::setMatches(CellMatches matches)
{
    m_matches = std::move(matches);
    m_currentNumber = m_matches.count() ? 1 : 0;
    m_current = m_matches.count() ? m_matches.first() : CellLocation();
    emit changed(m_matches.count(), m_currentNumber);
}

qsizetype GridSearch::step(bool forward)
{
    const qsizetype total = m_matches.count();
    if (!total)
        return 0;
    m_current = forward ? m_matches.after(m_current) : m_matches.before(m_current);
    m_currentNumber = (m_currentNumber - 1 + (forward ? 1 : total - 1)) % total + 1;
    emit changed(total, m_currentNumber);
    emit steppedTo(int(m_current.row), m_current.col);
    return m_currentNumber;
}

GridSearch::Mark GridSearch::markOf(int position, int column) const
{
    const CellLocation cell { position, column };
    if (!m_matches.contains(cell))
        return Mark::none;
    return cell == m_current ? Mark::currentMatch : Mark::match;
}
