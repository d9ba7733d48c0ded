#pragma once

#include "ai/chat/conversation/ChatMessage.h"
#include "ai/service/context/AIAssistantContext.h"
#include "model/engine/UserRun.h"

#include <map>

class AIService;

/// Runs one query that a model has written. It alone keeps that query from changing anything.
using ChatQueryRunner = std::function<QCoro::Task<RunReport<QueryResult>>(UserRun &, QString)>;

/// The messages of the chat, the one answer that is being written, and the runs of the answers' queries.
class ChatConversation final : public QObject {
    Q_OBJECT
public:
    /// What runs here is the context's last query too.
    ChatConversation(AIService &service, AIAssistantContext &context, ChatQueryRunner executeQuery);

    /// Oldest first. Messages come and go at the end only.
    const QList<ChatMessage> &messages() const { return m_messages; }
    bool isLoading() const { return m_isLoading; }

    /// False, and nothing is sent, for a blank text and while an answer is being written.
    bool sendMessage(const QString &text, bool bringsLastQuery = false);
    /// An answer keeps the text that it has, marked as broken off; one without any is removed. Runs go on.
    void stopGeneration();
    /// Also ends the runs.
    void cancelAllWork();
    void startNewConversation();

    /// Replaces an earlier run of that message.
    void startInlineQuery(const QUuid &messageID, const QString &sql);
    void stopInlineQuery(const QUuid &messageID);

signals:
    void messageCountChanged();
    void messageChanged(qsizetype index);
    void loadingChanged();
    /// Nothing came back for it, so that it may be asked again as it was.
    void questionReturned(const QString &text, bool bringsLastQuery);

private:
    AIRequest makeRequest(const QString &prompt, bool bringsLastQuery);
    /// As a model may read them.
    FailedRun toldRun(const QString &sql, const QString &error, DatabaseType dialect);
    QCoro::Task<> generateResponse(AIRequest request, std::stop_token stop);
    QCoro::Task<> runInlineQuery(QUuid messageID, AIInlineExecutionState execution, UserRun *run);
    /// What the answers propose also runs in the editors.
    void noteRun(const QString &sql, const std::optional<QString> &error);
    /// Whether what a message says of them has changed.
    bool nameConnections(ChatMessage &message) const;
    void nameOtherConnections();
    void setExecution(const QUuid &messageID, const AIInlineExecutionState &execution);
    void setLoading(bool isLoading);

    AIService &m_service;
    AIAssistantContext &m_context;
    ChatQueryRunner m_executeQuery;
    QList<ChatMessage> m_messages;
    HiddenTexts m_hiddenTexts;
    /// While it is true, the last message is the answer.
    bool m_isLoading = false;
    LatestRequest m_generation;
    std::map<QUuid, std::unique_ptr<UserRun>> m_runs;
};
