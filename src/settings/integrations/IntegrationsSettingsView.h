#pragma once

#include "settings/form/SettingsForm.h"

class CLIToolLink;
class MCPInstaller;

/// A switch between the command-line tool, the MCP server and the trusted SSH hosts.
class IntegrationsSettingsView final : public SettingsForm {
public:
    IntegrationsSettingsView(const CLIToolLink &link, const MCPInstaller &installer);
};
