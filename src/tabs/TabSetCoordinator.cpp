#include "tabs/TabSetCoordinator.h"

#include <utility>

void TabSetCoordinator::setTask(QUuid id, std::stop_source task)
{
    std::exchange(m_inFlight[id], std::move(task)).request_stop();
}

void TabSetCoordinator::cancelAll()
{
    for (auto &[id, task] : std::exchange(m_inFlight, {}))
        task.request_stop();
}
