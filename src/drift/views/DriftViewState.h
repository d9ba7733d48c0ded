#pragma once

#include "drift/check/DriftResult.h"
#include "drift/views/FixExecutionState.h"

#include <QHash>

/// All that the drift views show.
struct DriftViewState {
    /// Its commands are as they would run. Absent while there is an error.
    std::optional<DriftResult> result;
    std::optional<QString> error;
    bool isChecking = false;
    FixExecutionState fixAllState;
    /// By table.
    QHash<QString, FixExecutionState> fixStates;
};
