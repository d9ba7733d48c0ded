#include "ai/chat/panel/ChatMessageList.h"

#include "ai/chat/answer/MessageViews.h"
#include "ai/chat/answer/SettledLayouts.h"
#include "ai/chat/conversation/ChatConversation.h"
#include "ai/chat/panel/SuggestionsView.h"
#include "ui/FocusOrder.h"
#include "ui/Labels.h"
#include "ui/PageWheel.h"

#include <QApplication>
#include <QScrollBar>
#include <QVBoxLayout>

using namespace DesignTokens;

ChatMessageList::ChatMessageList(ChatConversation &conversation, const AIAssistantContext &context)
    : m_conversation(conversation),
      m_thinking(new Label({}, Font::body(), Color::secondaryLabel))
{
    auto *suggestions = new SuggestionsView(context);
    m_suggestions = suggestions;
    auto *content = new QWidget;
    m_column = new QVBoxLayout(content);
    m_column->setContentsMargins(16, 14, 16 - Metric::scrollBar, 14);
    m_column->setSpacing(12);
    m_column->addWidget(m_suggestions);
    m_column->addWidget(m_thinking);
    m_column->addStretch(1);
    setWidget(content);
    setWidgetResizable(true);
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // A bar that came and went would wrap all text anew.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    keepWheelOnPage(this);

    QScrollBar *bar = verticalScrollBar();
    connect(bar, &QScrollBar::valueChanged, this, [this, bar](int value) { m_followsEnd = value == bar->maximum(); });
    connect(bar, &QScrollBar::rangeChanged, this, [this, bar](int, int end) {
        if (m_followsEnd)
            bar->setValue(end);
    });
    connect(suggestions, &SuggestionsView::chosen, this,
            [this](const SuggestedPrompt &prompt) { m_conversation.sendMessage(prompt.text, prompt.isAboutQuery); });
    connect(&conversation, &ChatConversation::messageCountChanged, this, &ChatMessageList::matchMessageCount);
    connect(&conversation, &ChatConversation::messageChanged, this, &ChatMessageList::showMessage);
    connect(&conversation, &ChatConversation::loadingChanged, this, &ChatMessageList::showThinking);
    m_thinkingBeat.setSingleShot(true);
    m_thinkingBeat.callOnTimeout(this, &ChatMessageList::showThinking);
    showThinking();
}

void ChatMessageList::matchMessageCount()
{
    const qsizetype count = m_conversation.messages().size();
    while (m_views.size() > count)
        delete m_views.takeLast();
    while (m_views.size() < count) {
        m_views << makeView(m_views.size());
        m_column->insertWidget(m_column->indexOf(m_thinking), m_views.last());
        showMessage(m_views.size() - 1);
    }
    m_suggestions->setVisible(count == 0);
    verticalScrollBar()->setValue(verticalScrollBar()->maximum());
    m_followsEnd = true;
}

QWidget *ChatMessageList::makeView(qsizetype index)
{
    const ChatMessage &message = m_conversation.messages()[index];
    if (message.role == ChatMessage::Role::user)
        return new UserMessageView(message);
    auto *view = new AIMessageView(
        message.dialect,
        { [this](const QString &code) { emit insertRequested(code); },
          [this, id = message.id](const QString &code) { m_conversation.startInlineQuery(id, code); },
          [this, id = message.id] { m_conversation.stopInlineQuery(id); } });
    connect(view, &AIMessageView::runShown, this, &ChatMessageList::reveal);
    return view;
}

/// The beginning of what is too tall.
void ChatMessageList::reveal(const QWidget *area)
{
    settleLayouts();
    QScrollBar *bar = verticalScrollBar();
    const int top = area->mapTo(widget(), QPoint()).y() - Metric::gap;
    const int bottom = top + area->height() + 2 * Metric::gap;
    bar->setValue(std::min(top, std::max(bar->value(), bottom - viewport()->height())));
}

void ChatMessageList::showMessage(qsizetype index)
{
    auto *view = qobject_cast<AIMessageView *>(m_views[index]);
    if (!view)
        return;
    // What goes with its run would leave the keyboard to anything in the window.
    handOverKeyboard(view, [this, view, index] {
        view->setMessage(m_conversation.messages()[index]);
        return view->isAncestorOf(QApplication::focusWidget()) ? nullptr : this;
    });
}

void ChatMessageList::showThinking()
{
    const bool isLoading = m_conversation.isLoading();
    m_thinking->setVisible(isLoading);
    m_thinking->setText(std::array { "Thinking", "Thinking·", "Thinking…" }.at(m_beats % 3));
    m_beats = isLoading ? m_beats + 1 : 0;
    isLoading ? m_thinkingBeat.start(333) : m_thinkingBeat.stop();
}
