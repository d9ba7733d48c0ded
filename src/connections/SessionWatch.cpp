#include "connections/SessionWatch.h"

#include "model/engine/SessionWork.h"
#include "platform/waiting/Await.h"

using namespace std::chrono_literals;

SessionWatch::SessionWatch()
{
    m_timer.setInterval(3s);
    connect(&m_timer, &QTimer::timeout, this, &SessionWatch::look);
}

void SessionWatch::watch(std::shared_ptr<DatabaseEngine> engine)
{
    m_engine = std::move(engine);
    m_state = State::alive;
    m_isChecking = false;
    m_engine ? m_timer.start() : m_timer.stop();
}

void SessionWatch::look()
{
    if (m_state != State::lost)
        setState(m_engine->isServerSilent() || m_engine->work().isStopOverdue() ? State::silent : State::alive);
    // A check can take an answer of the server, for which the user would wait.
    if (!m_isChecking && m_engine->work().usersRequests().isEmpty())
        launch(check());
}

QCoro::Task<> SessionWatch::check()
{
    const auto engine = m_engine;
    bool isLost = false;
    m_isChecking = true;
    try {
        co_await awaitFor(this, engine->checkConnection());
    } catch (const DatabaseError &error) {
        // The other kinds come from an engine that is being disconnected.
        isLost = error.kind() == DatabaseError::Kind::connectionFailed || m_state == State::lost;
    }
    if (engine != m_engine)
        co_return;
    m_isChecking = false;
    if (isLost || m_state == State::lost)
        setState(isLost ? State::lost : State::alive);
}

void SessionWatch::setState(State state)
{
    if (std::exchange(m_state, state) != state)
        emit stateChanged();
}
