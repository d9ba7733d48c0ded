#pragma once

#include "settings/form/SettingsForm.h"

class MCPInstaller;

/// What agents may do, and the button that enters Brindle in the AI clients' files.
class MCPSettingsView final : public SettingsForm {
public:
    explicit MCPSettingsView(const MCPInstaller &installer);

private:
    QWidget *addSecurityCard();
    QWidget *addClientCard(const MCPInstaller &installer);
};
