#pragma once

#include "platform/waiting/LatestRequest.h"
#include "settings/ai/AIChoices.h"
#include "settings/form/SettingsForm.h"

#include <QTimer>

/// The server's address, and a choice among the models that it has. A saved model that it lacks is replaced.
class OllamaSection final : public SettingsCard {
public:
    explicit OllamaSection(AIChoices choices);

private:
    QCoro::Task<> refreshOllamaModels();
    void applyOllamaModels(const QStringList &names);
    QWidget *makeModelPicker(const QStringList &names);
    /// `help` may be null.
    void showOutcome(QWidget *modelControl, QWidget *help);

    AIChoices m_choices;
    SettingField *m_endpoint;
    ChangingView *m_modelControl;
    ChangingView *m_help;
    QTimer m_typingPause;
    LatestRequest m_fetch;
};
