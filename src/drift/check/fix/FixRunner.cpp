#include "drift/check/fix/FixRunner.h"

#include "model/NotificationNames.h"
#include "platform/Await.h"
#include "platform/Error.h"

#include <QCoroSignal>
#include <QTimer>

using namespace std::chrono_literals;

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
        QTimer::singleShot(1500ms, this, [] { notifications().post(brindleDriftRefreshRequested); });
    } catch (const std::exception &error) {
        m_latest->state = { FixExecutionState::failed, errorMessage(error) };
    }
    m_latest->endedAt = currentTimestamp();
    emit changed();
}
