#pragma once

#include "model/sql/SQLLexer.h"

/// Follows a script from statement to statement, and tells what of its work stands.
class ScriptProgress {
public:
    explicit ScriptProgress(DatabaseType dialect) : m_dialect(dialect) { }

    /// For each statement that has succeeded. `changedRows` is absent for one that changes none by its nature. Whoever
    /// cannot ask the server whether a transaction is open says yes: COMMIT is noticed by its name.
    void add(QStringView statement, std::optional<qint64> changedRows, bool isInTransaction = true);

    /// By those statements that nothing has rolled back. Absent when none was there to change any.
    std::optional<qint64> changedRows() const;
    /// Whether a later statement has rolled this one back.
    bool isUndone(qsizetype index) const { return m_steps[index].isUndone; }

    /// What has become of the transaction that was open when a statement failed.
    enum class OpenTransaction { stands, isUndone, isUnknown };
    /// What the user must know of a script that failed now, before running it again. Empty when there is nothing to tell.
    QString carriedOut(OpenTransaction transaction = OpenTransaction::isUndone) const;

private:
    struct Step {
        std::optional<qint64> changedRows;
        QString savepoint;
        bool isUndone = false;
    };

    void rollBack(QStringView statement);
    /// Behind the latest savepoint of the name in `statement`. One that is older than the script ends where it begins.
    qsizetype endOfSavepoint(const QList<SQLToken> &statement) const;

    DatabaseType m_dialect;
    QList<Step> m_steps;
    /// So many of the steps no rollback can reach any more.
    qsizetype m_committed = 0;
};
