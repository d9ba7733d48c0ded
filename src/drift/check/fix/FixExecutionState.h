#pragma once

#include <QString>

struct FixExecutionState {
    enum Phase { idle, running, success, failed };

    QString failure() const { return phase == failed ? message : QString(); }

    Phase phase = idle;
    /// Why it has failed, or what it printed when it has not.
    QString message;
};
