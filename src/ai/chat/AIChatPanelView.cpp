#include "ai/chat/AIChatPanelView.h"

#include "ai/chat/panel/ChatHeader.h"
#include "ai/chat/panel/ChatInputBar.h"
#include "ai/chat/panel/ChatMessageList.h"
#include "ai/service/AIService.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "ui/Layouts.h"
#include "ui/feedback/ToastManager.h"

#include <QHideEvent>

AIChatPanelView::AIChatPanelView(AIService &service, AIAssistantContext &context,
                                 std::function<bool(const QString &)> onInsertSQL, ChatQueryRunner executeQuery)
    : BNThemedView(DesignTokens::Color::windowBackground),
      m_service(service),
      m_conversation(service, context, std::move(executeQuery))
{
    auto *header = new ChatHeader;
    auto *list = new ChatMessageList(m_conversation, context);
    auto *input = new ChatInputBar;
    m_toasts = new ToastManager(list);
    QHBoxLayout *inputArea = flushRow();
    inputArea->setContentsMargins(16, 10, 16, 10);
    inputArea->addWidget(input);
    auto *column = flushColumn(this);
    column->addWidget(header);
    column->addWidget(list, 1);
    column->addLayout(inputArea);
    setFocusProxy(input);
    list->setFocusProxy(input);

    const auto showContext = [header, input, &context] {
        header->showConnection(context);
        input->setLastQuery(context.currentSQL(), context.isFailureInSight());
    };
    showContext();
    header->setConfiguration(service.configuration());
    connect(&context, &AIAssistantContext::changed, this, showContext);
    connect(&service, &AIService::configurationChanged, this,
            [header, &service] { header->setConfiguration(service.configuration()); });
    connect(&m_conversation, &ChatConversation::loadingChanged, this, [this, header, input] {
        header->setLoading(m_conversation.isLoading());
        input->setLoading(m_conversation.isLoading());
    });

    connect(header, &ChatHeader::modelChosen, this,
            [this](AIProviderType provider, const QString &model) { launch(applyModelSelection(provider, model)); });
    connect(header, &ChatHeader::newConversationRequested, this, [this] {
        m_conversation.startNewConversation();
        setFocus();
    });
    connect(header, &ChatHeader::closeRequested, this, [this] {
        m_conversation.cancelAllWork();
        notifications().post(brindleToggleAIPanel);
    });
    connect(list, &ChatMessageList::insertRequested, this, [this, onInsertSQL](const QString &code) {
        if (!onInsertSQL(code))
            m_toasts->show("Nothing was inserted", "Switch to a query tab or a notebook first.", ToastStyle::info);
    });
    connect(input, &ChatInputBar::sendRequested, this, [this, input](const QString &text, bool bringsLastQuery) {
        if (m_conversation.sendMessage(text, bringsLastQuery))
            input->clear();
    });
    connect(&m_conversation, &ChatConversation::questionReturned, input, &ChatInputBar::giveBack);
    connect(input, &ChatInputBar::stopRequested, &m_conversation, &ChatConversation::stopGeneration);
}

void AIChatPanelView::hideEvent(QHideEvent *event)
{
    // A spontaneous one only means that the window was minimised.
    if (!event->spontaneous())
        m_conversation.cancelAllWork();
}

QCoro::Task<> AIChatPanelView::applyModelSelection(AIProviderType provider, QString model)
{
    const AIConfiguration chosen = m_service.configuration().selectingModel(provider, model);
    try {
        co_await awaitFor(this, m_service.saveConfiguration(chosen));
    } catch (const std::exception &error) {
        m_toasts->show("The AI settings were not saved", errorMessage(error), ToastStyle::info);
    }
}
