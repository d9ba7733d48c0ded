#pragma once

#include "settings/form/SettingsForm.h"

#include <QUuid>

class CloudAccountStore;
class CloudActions;

/// The linked accounts of each provider, and the application that signs them in.
class CloudAccountsSettingsView final : public SettingsForm {
public:
    CloudAccountsSettingsView(CloudAccountStore &store, CloudActions &actions);

private:
    void showAccounts();

    CloudAccountStore &m_store;
    CloudActions &m_actions;
    ChangingView *m_providers;
    std::optional<QList<QUuid>> m_shownAccounts;
};
