#include "ai/chat/panel/SuggestionsView.h"

#include "ai/chat/panel/GroundButton.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"

using namespace DesignTokens;

SuggestionsView::SuggestionsView(const AIAssistantContext &context) : m_context(context)
{
    flushColumn(this)->setContentsMargins(0, 32, 0, 0);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    connect(&context, &AIAssistantContext::changed, this, [this] {
        if (isVisible())
            rebuild();
    });
}

void SuggestionsView::showEvent(QShowEvent *) { rebuild(); }

void SuggestionsView::rebuild()
{
    delete std::exchange(m_content, new QWidget);
    const bool isConnected = m_context.isConnected();
    auto *column = flushColumn(m_content);
    column->setSpacing(4);
    column->addWidget(new SymbolView(isConnected ? "sparkles" : "link.badge.plus", Color::accent, 24), 0,
                      Qt::AlignHCenter);
    column->addSpacing(12);
    column->addWidget(new Label(isConnected ? "Ask about your data" : "Connect a database to start", Font::body(),
                                Color::secondaryLabel),
                      0, Qt::AlignHCenter);
    column->addSpacing(12);
    for (const SuggestedPrompt &prompt : m_context.suggestedPrompts())
        column->addWidget(makeRow(prompt));
    layout()->addWidget(m_content);
    m_content->show();
}

QWidget *SuggestionsView::makeRow(const SuggestedPrompt &prompt)
{
    auto *text = new Label(prompt.text.simplified(), Font::small(), Color::secondaryLabel);
    text->setWordWrap(true);
    auto *button = new GroundButton(prompt.text, Color::clear);
    button->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    auto *row = new QHBoxLayout(button);
    row->setContentsMargins(Metric::gap, 4, Metric::gap, 4);
    row->setSpacing(6);
    row->addWidget(new Label("·", Font::small(), Color::tertiaryLabel), 0, Qt::AlignTop);
    row->addWidget(text, 1);
    connect(button, &QAbstractButton::clicked, this, [this, prompt] { emit chosen(prompt); });
    return button;
}
