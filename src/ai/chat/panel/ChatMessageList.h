#pragma once

#include <QScrollArea>
#include <QTimer>

class AIAssistantContext;
class ChatConversation;
class Label;
class QVBoxLayout;

/// Shows a conversation, and follows its end unless the user has scrolled up to read.
class ChatMessageList final : public QScrollArea {
    Q_OBJECT
public:
    ChatMessageList(ChatConversation &conversation, const AIAssistantContext &context);

signals:
    void insertRequested(const QString &code);

private:
    void matchMessageCount();
    QWidget *makeView(qsizetype index);
    void showMessage(qsizetype index);
    void showThinking();
    void reveal(const QWidget *area);

    ChatConversation &m_conversation;
    QVBoxLayout *m_column;
    QWidget *m_suggestions;
    /// One for each message.
    QWidgetList m_views;
    Label *m_thinking;
    QTimer m_thinkingBeat;
    int m_beats = 0;
    bool m_followsEnd = true;
};
