#pragma once

#include "settings/form/SettingsForm.h"

/// Start-up, connections, running queries, the theme and the grid.
class GeneralSettingsView final : public SettingsForm {
public:
    GeneralSettingsView();
};
