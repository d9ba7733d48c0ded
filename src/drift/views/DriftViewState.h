#pragma once

#include "drift/check/DriftResult.h"
#include "drift/check/fix/FixExecutionState.h"

#include <QHash>

/// All that the drift views show.
struct DriftViewState {
    /// Its commands are as they would run. Absent while there is an error.
    std::optional<DriftResult> result;
    std::optional<QString> error;
    bool isChecking = false;
    /// What a fix printed that ended well just before this result, and yet left its differences.
    std::optional<QString> fruitlessFixOutput;
    FixExecutionState fixAllState;
    /// By table.
    QHash<QString, FixExecutionState> fixStates;
};
