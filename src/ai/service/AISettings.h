#pragma once

#include "ai/service/AIConfiguration.h"

// The user's choices stand among the settings too. The API keys never do.

/// With what the settings hold in the place of its own values.
AIConfiguration withStoredSettings(AIConfiguration configuration);
/// Writes only what the settings do not say already.
void storeInSettings(const AIConfiguration &configuration);

/// For one of the two programs. The first is empty, for the program's default.
QStringList suggestedModels(AIProviderType program);
