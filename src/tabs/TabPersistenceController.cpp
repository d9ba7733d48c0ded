#include "tabs/TabPersistenceController.h"

#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "tabs/TabsCoordinator.h"

using namespace std::chrono_literals;

static constexpr auto quietTime = 500ms;
/// Leaves the rest of the second for writing.
static constexpr auto longestDelay = 800ms;

TabPersistenceController::TabPersistenceController(TabsCoordinator &tabs, QString filePath)
    : m_tabs(tabs),
      m_persistence(std::move(filePath))
{
    for (QTimer *timer : { &m_quietTimer, &m_deadlineTimer })
        connect(timer, &QTimer::timeout, this, [this] { launch(saveInBackground()); });
    notifications().observe(brindleTabsDidChange, this, [this] { scheduleSave(); });
    connect(&tabs, &TabsCoordinator::payloadDidChange, this, &TabPersistenceController::scheduleSave);
}

bool TabPersistenceController::restore()
{
    m_tabs.restore(m_queue.run([this] { return m_persistence.load(); }).result());
    cancelScheduledSave();
    return !m_persistence.isUnreadable();
}

std::optional<QString> TabPersistenceController::saveNow() { return save("saveNow").result(); }

QCoro::Task<> TabPersistenceController::saveInBackground()
{
    const std::optional<QString> failure = co_await awaitFor(this, save("debounced save"));
    if (failure && !std::exchange(m_hasReportedFailure, true))
        emit saveFailed(*failure);
}

void TabPersistenceController::scheduleSave()
{
    m_quietTimer.start(quietTime);
    if (!m_deadlineTimer.isActive())
        m_deadlineTimer.start(longestDelay);
}

void TabPersistenceController::cancelScheduledSave()
{
    m_quietTimer.stop();
    m_deadlineTimer.stop();
}

QFuture<std::optional<QString>> TabPersistenceController::save(const char *occasion)
{
    m_tabs.collectPayloads();
    cancelScheduledSave();
    ++m_waitingSaves;
    return m_queue.run([this, occasion, registry = m_tabs.registry()]() -> std::optional<QString> {
        const bool isOvertaken = --m_waitingSaves > 0;
        if (isOvertaken)
            return {};
        try {
            m_persistence.save(registry);
        } catch (const std::exception &error) {
            logError("TabPersistenceController", QString("%1 failed: %2").arg(occasion, errorMessage(error)));
            return errorMessage(error);
        }
        return {};
    });
}
