#include "model/engine/ScriptProgress.h"

#include "model/result/QueryResult.h"
#include "model/sql/SQLEffects.h"
#include "model/sql/SQLNames.h"

using Transaction = SQLEffects::Transaction;

static QString savepointIn(const QList<SQLToken> &statement)
{
    const SQLToken &name = statement.last();
    return (name.kind == SQLToken::Kind::quotedName ? withoutQuotes(name.text) : name.text.toString()).toLower();
}

void ScriptProgress::add(QStringView statement, std::optional<qint64> changedRows, bool isInTransaction)
{
    const SQLToken command = SQLLexer::firstWord(statement, m_dialect);
    const Transaction transaction = effectsOf(command).transaction;
    if (m_dialect == DatabaseType::mysql && transaction == Transaction::begins)
        m_committed = m_steps.size();
    if (transaction == Transaction::rollsBack)
        rollBack(statement);
    if (command.isWord(u"RELEASE")) {
        const auto words = SQLLexer::statements(statement, m_dialect).first();
        for (qsizetype index = std::max<qsizetype>(0, endOfSavepoint(words) - 1); index < m_steps.size(); ++index)
            m_steps[index].savepoint.clear();
    }
    m_steps << Step { .changedRows = changedRows };
    if (command.isWord(u"SAVEPOINT"))
        m_steps.last().savepoint = savepointIn(SQLLexer::statements(statement, m_dialect).first());
    if (!isInTransaction || transaction == Transaction::commits)
        m_committed = m_steps.size();
}

void ScriptProgress::rollBack(QStringView statement)
{
    const QList<SQLToken> words = SQLLexer::statements(statement, m_dialect).first();
    qsizetype first = m_committed;
    if (std::ranges::any_of(words, [](const SQLToken &word) { return word.isWord(u"TO"); }))
        first = endOfSavepoint(words);
    for (qsizetype index = first; index < m_steps.size(); ++index)
        m_steps[index] = { .changedRows = m_steps[index].changedRows, .isUndone = true }; // its savepoint goes too
}

qsizetype ScriptProgress::endOfSavepoint(const QList<SQLToken> &statement) const
{
    const auto isIt = [name = savepointIn(statement)](const Step &step) { return step.savepoint == name; };
    return m_steps.rend() - std::find_if(m_steps.rbegin(), m_steps.rend() - m_committed, isIt);
}

std::optional<qint64> ScriptProgress::changedRows() const
{
    std::optional<qint64> sum;
    for (const Step &step : m_steps) {
        if (step.changedRows)
            sum = sumOfChanges(sum, step.isUndone ? 0 : *step.changedRows);
    }
    return sum;
}

QString ScriptProgress::carriedOut(OpenTransaction transaction) const
{
    const qsizetype done = m_steps.size();
    const qsizetype standing = transaction == OpenTransaction::stands ? done : m_committed;
    const bool isUnknown = transaction == OpenTransaction::isUnknown;
    if (standing == 0)
        return done == 0 || isUnknown ? "" : "The whole script was undone.";
    if (standing < done || isUnknown)
        return (isUnknown ? "The first " : "Only the first ")
            + (standing == 1 ? "statement was" : QString("%1 statements were").arg(standing)) + " carried out.";
    return QString("Statement %1 did not complete; ").arg(done + 1)
        + (done == 1 ? "the one before it was" : QString("the %1 before it were").arg(done)) + " carried out.";
}
