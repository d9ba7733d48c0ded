#pragma once

#include <QList>
#include <QString>
#include <optional>

struct AIConversationMessage {
    enum class Role { user, assistant };

    Role role = Role::user;
    QString content;

    bool operator==(const AIConversationMessage &) const = default;
};

/// One question to the assistant.
struct AIRequest {
    /// Only `explainQuery` asks for prose.
    enum class RequestType { textToSQL, explainQuery, optimizeQuery, fixError };

    QString prompt;
    QString schemaContext;
    RequestType requestType = RequestType::textToSQL;
    /// Earlier turns, oldest first.
    QList<AIConversationMessage> conversation;
    /// The query that the question is about, and what the database said against it. As a model may read them.
    std::optional<QString> currentQuery;
    std::optional<QString> queryError;
};
