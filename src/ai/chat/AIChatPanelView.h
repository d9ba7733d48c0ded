#pragma once

#include "ai/chat/conversation/ChatConversation.h"
#include "ai/service/AIConfiguration.h"
#include "ui/look/BNThemedView.h"

class ToastManager;

/// The chat beside the tabs. Hiding it ends its answer and its runs; the conversation stays.
class AIChatPanelView final : public BNThemedView {
    Q_OBJECT
public:
    /// `onInsertSQL` says whether there was an editor to take the text.
    AIChatPanelView(AIService &service, AIAssistantContext &context, std::function<bool(const QString &)> onInsertSQL,
                    ChatQueryRunner executeQuery);

protected:
    void hideEvent(QHideEvent *event) override;

private:
    QCoro::Task<> applyModelSelection(AIProviderType provider, QString model);

    AIService &m_service;
    ChatConversation m_conversation;
    ToastManager *m_toasts;
};
