#pragma once

#include "drift/check/fix/FixExecutionState.h"
#include "drift/check/fix/ResolvedCommand.h"
#include "platform/waiting/LatestRequest.h"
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

/// Runs one fix at a time, whatever becomes of the tab that began it. When it has worked it asks for a new check, or
/// does so as soon as the connection is open again.
class FixRunner final : public QObject {
    Q_OBJECT
public:
    using ConnectionTest = std::function<bool(const QUuid &connectionID)>;

    explicit FixRunner(ConnectionTest isOpen, QObject *parent = nullptr);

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
    void requestCheck(const QUuid &connectionID);

    ConnectionTest m_isOpen;
    /// Its connection is not open, and its fix not checked.
    QUuid m_uncheckedConnection;
    std::optional<Fix> m_latest;
    LatestRequest m_run;
};
