#pragma once

#include "model/sql/SQLEffects.h"

// What is made of an agent's SQL before it runs. The two tests give the agent a clear refusal; it is the engines'
// read-only road that keeps data safe.

/// By its first word, so before the server is known.
bool isWriteStatement(const QString &sql);

/// What a text is of a transaction that its author may spread over several.
enum class TransactionPart { none, beginning, whole, end };

struct AgentText {
    /// Whether every statement is of a kind that can be a plain read on this server, or of none that we know: then the
    /// server has to tell what is wrong with it.
    bool looksLikeReading = false;
    /// Also for a reading kind that names a change, like WITH … DELETE, and for several statements, of which none can be
    /// run read-only.
    bool mayWrite = true;
    TransactionPart part = TransactionPart::none;
    SQLEffects::Trace trace = SQLEffects::Trace::none;
    /// Whether it leaves something in the session that ends with it.
    bool furnishesSession = false;
};
AgentText readAgentText(const QString &sql, DatabaseType dialect);

struct LimitedSQL {
    /// Trimmed; a single SELECT gets the limit where it can take one.
    QString sql;
    /// For the answer. Nothing where the statement has a limit of its own.
    std::optional<qint64> rowLimit;
};
LimitedSQL limitedSQL(const QString &sql, qint64 limit, DatabaseType dialect);
