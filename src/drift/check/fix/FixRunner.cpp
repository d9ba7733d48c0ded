#include "drift/check/fix/FixRunner.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/Error.h"

#include <QCoroSignal>
#include <QTimer>

using namespace std::chrono_literals;

FixRunner::FixRunner(ConnectionTest isOpen, QObject *parent) : QObject(parent), m_isOpen(std::move(isOpen))
{
    notifications().observe(brindleConnected, this, [this](const ConnectedInfo &info) {
        if (info.connection.id == m_uncheckedConnection)
            requestCheck(m_uncheckedConnection);
    });
}

void FixRunner::requestCheck(const QUuid &connectionID)
{
    const bool isOpen = m_isOpen(connectionID);
    m_uncheckedConnection = isOpen ? QUuid() : connectionID;
    if (isOpen)
        notifications().post(brindleDriftRefreshRequested);
}

void FixRunner::start(Fix fix)
{
    Q_ASSERT(!isRunning());
    m_latest = std::move(fix);
    emit changed();
    launch(run());
}

QCoro::Task<> FixRunner::stop()
{
    m_run.stop();
    if (isRunning())
        co_await qCoro(this, &FixRunner::changed);
}

QCoro::Task<> FixRunner::run()
{
    try {
        const CommandResult result = co_await awaitFor(this, execute(m_latest->command, m_run.begin()));
        if (result.exitCode != 0)
            throw Error(result.failureMessage());
        m_latest->state = { FixExecutionState::success, result.standardOutput.trimmed() };
        QTimer::singleShot(1500ms, this, [this, id = m_latest->connectionID] { requestCheck(id); });
    } catch (const std::exception &error) {
        m_latest->state = { FixExecutionState::failed, errorMessage(error) };
    }
    m_latest->endedAt = currentTimestamp();
    emit changed();
}
