#include "connections/SessionWatch.h"

#include "platform/waiting/Await.h"

using namespace std::chrono_literals;

SessionWatch::SessionWatch()
{
    m_pause.setSingleShot(true);
    m_pause.setInterval(3s);
    connect(&m_pause, &QTimer::timeout, this, [this] { launch(check()); });
}

void SessionWatch::watch(std::shared_ptr<DatabaseEngine> engine)
{
    m_engine = std::move(engine);
    m_isLost = false;
    m_engine ? m_pause.start() : m_pause.stop();
}

QCoro::Task<> SessionWatch::check()
{
    const auto engine = m_engine;
    bool isLost = false;
    try {
        co_await awaitFor(this, engine->checkConnection());
    } catch (const DatabaseError &error) {
        // The other kinds come from an engine that is being disconnected.
        isLost = error.kind() == DatabaseError::Kind::connectionFailed || m_isLost;
    }
    if (engine != m_engine)
        co_return;
    m_pause.start();
    if (std::exchange(m_isLost, isLost) != isLost)
        emit lostChanged();
}
