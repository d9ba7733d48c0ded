#pragma once

#include "model/sql/SQLLexer.h"

/// What a statement does, as far as its words tell. What the functions do that it calls is not told.
struct SQLEffects {
    enum class Transaction { none, begins, commits, rollsBack };
    /// What stays in the session when the statement has run.
    enum class Trace { none, settings, tableLocks };

    bool isKnown = true;
    /// Of a kind that answers with rows, as SELECT and SHOW do. It may change data all the same.
    bool isQuery = false;
    /// Servers count rows for other commands too, where the figure means something else.
    bool changesRows = false;
    /// Or rights, files and all else that outlasts the session.
    bool changesData = false;
    bool changesSchema = false;
    Transaction transaction = Transaction::none;
    Trace trace = Trace::none;

    bool operator==(const SQLEffects &) const = default;
};

SQLEffects effectsOf(const QList<SQLToken> &statement, DatabaseType dialect);
/// What the first words alone tell.
SQLEffects effectsOf(const SQLToken &command, const SQLToken &next = {});

// What a script would do.

/// "DROP", "DELETE" or "TRUNCATE": the first that is a command, and not part of a string, a name or a comment, a
/// privilege or an event. The code of PostgreSQL's DO is no mere string.
std::optional<QString> destructiveKeyword(QStringView sql, DatabaseType dialect);

/// Whether something may be saved for good before the script has ended.
bool maySaveChanges(QStringView sql, DatabaseType dialect, bool isInTransaction);

/// Whether it opens a transaction, which may stay open.
bool beginsTransaction(QStringView sql, DatabaseType dialect);

/// Whether a part may be saved for good though the statement is ended early: what runs by itself can commit as it goes.
bool maySavePart(QStringView sql, DatabaseType dialect, bool isInTransaction);
/// The same of the code of a block or procedure in PostgreSQL.
bool mayCommit(QStringView code);

/// Whether it gives the session what ends with it, and is not among its engine's `choices`: variables and other settings,
/// temporary tables.
bool furnishesSession(QStringView sql, DatabaseType dialect);

/// Whether tables, views or routines may be others afterwards, or found by other names.
bool mayChangeSchema(QStringView sql, DatabaseType dialect);
