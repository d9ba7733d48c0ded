#pragma once

#include <QString>

struct FixExecutionState {
    enum Phase { idle, running, success, failed };

    Phase phase = idle;
    /// Of a failure.
    QString message;
};
