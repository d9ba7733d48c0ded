#pragma once

#include "drift/check/fix/FixExecutionState.h"
#include "drift/check/fix/ResolvedCommand.h"
#include "platform/LatestRequest.h"
#include "platform/Timestamp.h"

#include <QObject>
#include <QUuid>

struct Fix {
    QUuid connectionID;
    /// Absent for the whole project.
    std::optional<QString> tableName;
    ResolvedCommand command;
    FixExecutionState state = { FixExecutionState::running };
    Timestamp endedAt = {};
};

/// Runs one fix at a time, whatever becomes of the tab that began it, and asks for a new check when it has worked.
class FixRunner final : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    const std::optional<Fix> &latest() const { return m_latest; }
    bool isRunning() const { return m_latest && m_latest->state.phase == FixExecutionState::running; }

    /// Only while none is running.
    void start(Fix fix);
    /// Finishes when the command is gone and the audit log says so.
    QCoro::Task<> stop();

signals:
    void changed();

private:
    QCoro::Task<> run();

    std::optional<Fix> m_latest;
    LatestRequest m_run;
};
