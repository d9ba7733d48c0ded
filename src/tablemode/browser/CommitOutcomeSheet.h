#pragma once

#include "model/editing/PendingChanges.h"
#include "ui/overlays/Sheet.h"

/// After a commit of which nobody knows whether it was saved. It shows what the table holds now, so that no row is
/// inserted a second time, and its result is one of these answers.
class CommitOutcomeSheet final : public Sheet {
    Q_OBJECT
public:
    enum Answer { undecided = Rejected, wereSaved, commitAgain };

    /// Of some rows of the table: those like the changed ones, then the newest, as far as the key tells. Where the key of
    /// an added row is not known the first one may read the whole table, but none sorts it.
    static QStringList queries(const PendingChanges &changes, DatabaseType databaseType);

    CommitOutcomeSheet(const TableInfo &table, const QueryResult &rows, QWidget *parent);
};
