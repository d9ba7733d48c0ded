#pragma once

#include <QUuid>
#include <map>
#include <stop_token>

/// The work under way for the tabs of one connection: at most one task for each identifier.
class TabSetCoordinator {
public:
    /// Asks the task that had this identifier before to stop.
    void setTask(QUuid id, std::stop_source task);
    /// Lets the task run on.
    void removeTask(QUuid id) { m_inFlight.erase(id); }
    void cancelAll();

private:
    std::map<QUuid, std::stop_source> m_inFlight;
};
