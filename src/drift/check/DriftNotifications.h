#pragma once

#include "drift/check/DriftResult.h"
#include "platform/Notifications.h"

struct DriftCheckedInfo {
    DriftResult driftResult;
    QString projectRoot;
    QUuid connectionID;
};
struct DriftCheckFailedInfo {
    DriftCheckFailure failure;
    /// Empty, like the identifier, when there was no project to check.
    QString projectRoot;
    QUuid connectionID;
};
inline constexpr NotificationName<DriftCheckedInfo> brindleDriftChecked { "brindleDriftChecked" };
inline constexpr NotificationName<DriftCheckFailedInfo> brindleDriftCheckFailed { "brindleDriftCheckFailed" };

struct DriftFixSignal {
    /// Absent for the whole project.
    std::optional<QString> tableName;
};
/// Is entered in the audit log, and runs nothing.
inline constexpr NotificationName<DriftFixSignal> brindleFixRequested { "brindleFixRequested" };
