#pragma once

#include "model/editing/PendingChanges.h"
#include "ui/overlays/Sheet.h"

/// After a commit of which nobody knows what was saved. It tells this row by row, as far as the table does, and shows what
/// that holds now for the others, so that no row is inserted a second time. Its result is one of these answers, which
/// holds for those others.
class CommitOutcomeSheet final : public Sheet {
    Q_OBJECT
public:
    enum Answer { undecided = Rejected, wereSaved, commitAgain };

    /// Of some rows of the table: those with the keys of the changed ones, then such as are like those whose key is not
    /// known, then the newest, as far as the key tells. The second may read the whole table, but none sorts it.
    static QStringList queries(const PendingChanges &changes, DatabaseType databaseType);

    CommitOutcomeSheet(const PendingChanges::Outcome &outcome, const TableInfo &table, const QueryResult &rows,
                       QWidget *parent);
};
