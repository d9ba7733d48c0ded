#pragma once

#include "ai/chat/conversation/AIQueryLanguage.h"
#include "ai/chat/conversation/AnswerExtent.h"
#include "ai/service/AIResponse.h"
#include "ai/service/context/HiddenTexts.h"
#include "ai/service/context/AIAssistantContext.h"
#include "model/cell/CellResult.h"

#include <QUuid>

/// A run inside the chat gives no more rows than this.
inline constexpr int mostChatRows = 1000;

/// The run of an answer's query inside the chat.
struct AIInlineExecutionState {
    enum class Phase { idle, running, success, failure };

    Phase phase = Phase::idle;
    /// The query: an answer can propose several.
    QString code;
    /// Why it takes its time; mostly empty.
    QString delay;
    /// The rows of a success, or the error of a failure.
    CellResult result;
    AskedConnection connection;
    /// The name of that, where the answer is about another one or another is open.
    QString elsewhere;

    bool operator==(const AIInlineExecutionState &other) const
    {
        return phase == other.phase && code == other.code && delay == other.delay && elsewhere == other.elsewhere
            && (phase == Phase::idle || phase == Phase::running || result == other.result);
    }
};

/// As a model may read it.
struct FailedRun {
    QString sql;
    QString error;
};

/// One turn of the conversation.
struct ChatMessage {
    using Role = AIConversationMessage::Role;

    /// Takes the place of what was shown while the answer grew.
    void setAnswer(const AIResponse &response, const HiddenTexts &hiddenTexts);
    /// What came stays.
    void breakOff(const QString &reason);

    /// What the reader is told above the query; empty when there is nothing to tell.
    QString executionStatusText() const;
    bool shouldAutoRunChart() const { return chart && query && query->language == AIQueryLanguage::sql; }
    /// What the model is reminded of later: its words, and why the query failed. Never any rows.
    QList<AIConversationMessage> remembered() const;
    /// Whether the answer holds this query, or all that it proposes is part of it.
    bool proposes(const QString &sql) const;

    Role role = Role::user;
    /// The user's plain text, or the assistant's Markdown.
    QString content;
    DatabaseType dialect = DatabaseType::postgresql;
    /// The one that was open when it was written.
    AskedConnection connection;
    /// Its name, while another is open.
    QString elsewhere;
    /// The content as the model wrote or read it.
    QString told = content;
    /// When the whole answer is one query. Queries amid prose stay in `content`.
    std::optional<ProposedQuery> query;
    std::optional<AIChartSpec> chart;
    AIInlineExecutionState execution;
    /// The last run of what it proposes, here or in an editor, if that failed.
    std::optional<FailedRun> failedRun;
    /// The query last run was sent with the user's words.
    bool bringsLastQuery = false;
    AnswerExtent extent = AnswerExtent::whole;
    /// Why it was broken off, for the user to read.
    QString failure;
    /// The provider failed before its first word, so it may not be set up.
    bool pointsToSettings = false;
    QUuid id = QUuid::createUuid();
};
