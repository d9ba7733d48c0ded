#pragma once

#include "model/engine/DatabaseEngine.h"

#include <QCoroTask>
#include <QTimer>

/// Notices within a few seconds that a session has lost its server, its tunnel or its file, also while nobody uses it.
class SessionWatch final : public QObject {
    Q_OBJECT
public:
    enum class State {
        alive,
        /// The server is out of reach, and may be again within it. Also noticed while a statement waits for it. Or it does
        /// not end what it was told to stop.
        silent,
        lost,
    };

    SessionWatch();

    /// In place of the one before; null for none. It counts as alive, without a signal.
    void watch(std::shared_ptr<DatabaseEngine> engine);
    State state() const { return m_state; }
    /// Before its time: something has just ended there.
    void look();

signals:
    /// An engine that finds its server again by itself is no longer lost.
    void stateChanged();

private:
    QCoro::Task<> check();
    void setState(State state);

    std::shared_ptr<DatabaseEngine> m_engine;
    State m_state = State::alive;
    bool m_isChecking = false;
    QTimer m_timer;
};
