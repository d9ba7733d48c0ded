#pragma once

#include "platform/waiting/LatestRequest.h"
#include "settings/ai/AIChoices.h"
#include "settings/form/SettingsForm.h"

class QButtonGroup;
class QPushButton;

/// Which AI answers, what that one needs, and a test of it.
class AISettingsView final : public SettingsForm {
public:
    explicit AISettingsView(AIService &service);

private:
    void addProviderCard();
    void showSelectedProvider();
    QCoro::Task<> runConnectionTest();
    /// Null for nothing.
    void showTestOutcome(QWidget *outcome);

    Label *m_problem;
    AIChoices m_choices;
    QButtonGroup *m_providers;
    Label *m_description;
    ChangingView *m_providerSection;
    QPushButton *m_testButton;
    ChangingView *m_testOutcome;
    std::optional<AIProviderType> m_shownProvider;
    LatestRequest m_test;
};
