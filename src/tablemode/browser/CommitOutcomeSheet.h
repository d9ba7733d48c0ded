#pragma once

#include "model/editing/PendingChanges.h"
#include "ui/overlays/Sheet.h"

/// After a commit of which nobody knows whether it was saved. It shows what the table holds now, so that no row is
/// inserted a second time, and its result is one of these answers.
class CommitOutcomeSheet final : public Sheet {
    Q_OBJECT
public:
    enum Answer { undecided = Rejected, wereSaved, commitAgain };

    /// Reads some rows of the table: those like the changed ones come first, then the newest, as far as the key tells.
    static QString query(const PendingChanges &changes, DatabaseType databaseType);

    CommitOutcomeSheet(const TableInfo &table, const QueryResult &rows, const QString &query, QWidget *parent);
};
