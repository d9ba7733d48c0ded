#pragma once

#include "ai/chat/answer/AICodeCard.h"
#include "ai/chat/conversation/ChatMessage.h"

class AIChatMarkdownView;
class ChatText;
class ElidedLabel;

/// The user's words, in a bubble at the right, and what was sent with them.
class UserMessageView final : public QWidget {
    Q_OBJECT
public:
    explicit UserMessageView(const ChatMessage &message);
};

/// An answer: what can be done with its query, the query, its text or error, and the outcome of its run.
class AIMessageView final : public QWidget {
    Q_OBJECT
public:
    AIMessageView(DatabaseType dialect, QueryActions actions);

    void setMessage(const ChatMessage &message);

signals:
    /// A run has begun or ended, and `area` shows it.
    void runShown(const QWidget *area);

private:
    void showExecution(const ChatMessage &message);

    QueryActions m_actions;
    ElidedLabel *m_connection;
    ChatText *m_status;
    AIChatMarkdownView *m_text;
    // Made when they are needed.
    AICodeCard *m_card = nullptr;
    QWidget *m_error = nullptr;
    QWidget *m_runArea = nullptr;
    AIInlineExecutionState m_execution;
};
