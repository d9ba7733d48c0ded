#pragma once

#include "ai/service/StatementSafety.h"

enum class AIQueryLanguage { sql, mongoShell };

/// Of the SQL in an answer: a model may write it although the connection is MongoDB.
DatabaseType sqlDialect(DatabaseType dialect);

/// Nothing when the text is no query. Comments in front are passed over.
std::optional<AIQueryLanguage> detectQueryLanguage(const QString &text, DatabaseType dialect);

/// By the word behind the fence, or else by the connection.
AIQueryLanguage codeBlockLanguage(const QString &info, DatabaseType dialect);

/// A query that the model proposes.
struct ProposedQuery {
    ProposedQuery(QString code, AIQueryLanguage language, DatabaseType dialect);

    bool operator==(const ProposedQuery &) const = default;

    QString code;
    AIQueryLanguage language;
    /// Of the connection that it was written for.
    DatabaseType dialect;
    StatementSafety safety;
    /// Whether it is offered for a run in the chat, which takes one query and lets it do nothing but read.
    bool isRunnable;
};
