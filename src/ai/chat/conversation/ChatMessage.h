#pragma once

#include "ai/chat/conversation/AIQueryLanguage.h"
#include "ai/service/AIResponse.h"
#include "model/cell/CellResult.h"

#include <QUuid>

/// The run of an answer's query inside the chat.
struct AIInlineExecutionState {
    enum class Phase { idle, running, success, failure };

    Phase phase = Phase::idle;
    /// The rows of a success, or the error of a failure.
    CellResult result;

    bool operator==(const AIInlineExecutionState &other) const
    {
        return phase == other.phase && (phase == Phase::idle || phase == Phase::running || result == other.result);
    }
};

/// One turn of the conversation.
struct ChatMessage {
    using Role = AIConversationMessage::Role;

    /// Takes the place of what was shown while the answer grew.
    void setAnswer(const AIResponse &response);

    /// What the reader is told above the query; empty when there is nothing to tell.
    QString executionStatusText() const;
    bool shouldAutoRunChart() const { return chart && query && query->language == AIQueryLanguage::sql; }
    /// What the model is reminded of later: the text, and the query once it has run well. Nothing when that is blank.
    std::optional<AIConversationMessage> conversationMessage() const;

    Role role = Role::user;
    /// The user's plain text, the assistant's Markdown, or an error.
    QString content;
    DatabaseType dialect = DatabaseType::postgresql;
    /// When the whole answer is one query. Queries amid prose stay in `content`.
    std::optional<ProposedQuery> query;
    std::optional<AIChartSpec> chart;
    AIInlineExecutionState execution;
    /// More of the answer is on its way.
    bool isGrowing = false;
    bool isError = false;
    /// The provider failed before its first word, so it may not be set up.
    bool pointsToSettings = false;
    QUuid id = QUuid::createUuid();
};
