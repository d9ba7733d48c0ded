#pragma once

#include "platform/Notifications.h"

/// A change of the settings holds for now, but has not reached their file. With the reason.
inline constexpr NotificationName<QString> brindleSettingsSaveFailed { "brindleSettingsSaveFailed" };
