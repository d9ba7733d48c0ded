#pragma once

#include "platform/waiting/LatestRequest.h"
#include "settings/ai/AIChoices.h"
#include "settings/form/SettingsForm.h"

/// One of the two AI programs: its model, whether it is installed, and where.
class CLIProgramSection final : public SettingsCard {
public:
    CLIProgramSection(AIProviderType program, AIChoices choices);

private:
    void addModelRow(AIChoices::Text model);
    void addPathRows();
    void chooseCLIExecutable();
    QCoro::Task<> refreshCLIStatus(bool forceRefresh);

    AIProviderType m_program;
    AIChoices m_choices;
    AIChoices::Text m_path;
    QString m_probedPath;
    ChangingView *m_status;
    Label *m_foundPath;
    LatestRequest m_probe;
};
