#pragma once

#include "model/engine/DatabaseEngine.h"

#include <QCoroTask>
#include <QTimer>

/// Notices within a few seconds that a session has lost its server, its tunnel or its file, also while nobody uses it.
class SessionWatch final : public QObject {
    Q_OBJECT
public:
    SessionWatch();

    /// In place of the one before; null for none. It counts as alive, without a signal.
    void watch(std::shared_ptr<DatabaseEngine> engine);
    bool isLost() const { return m_isLost; }

signals:
    /// An engine that finds its server again by itself is no longer lost.
    void lostChanged();

private:
    QCoro::Task<> check();

    std::shared_ptr<DatabaseEngine> m_engine;
    bool m_isLost = false;
    QTimer m_pause;
};
