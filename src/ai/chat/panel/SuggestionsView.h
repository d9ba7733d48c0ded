#pragma once

#include "ai/service/context/AIAssistantContext.h"

#include <QWidget>

/// What an empty chat shows: requests that fit the moment, or the hint to connect.
class SuggestionsView final : public QWidget {
    Q_OBJECT
public:
    explicit SuggestionsView(const AIAssistantContext &context);

signals:
    void chosen(const SuggestedPrompt &prompt);

protected:
    void showEvent(QShowEvent *event) override;

private:
    void rebuild();
    QWidget *makeRow(const SuggestedPrompt &prompt);

    const AIAssistantContext &m_context;
    QWidget *m_content = nullptr;
};
