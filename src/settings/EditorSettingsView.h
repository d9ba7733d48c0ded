#pragma once

#include "settings/form/SettingsForm.h"

/// How query editors look and what typing does in them.
class EditorSettingsView final : public SettingsForm {
public:
    EditorSettingsView();
};
