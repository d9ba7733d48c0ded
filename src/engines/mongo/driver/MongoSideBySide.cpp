#include "engines/mongo/driver/MongoSideBySide.h"

#include "platform/waiting/AbandonableCall.h"
#include "platform/Log.h"

namespace {

constexpr size_t mostFurtherConnections = 15;
/// Opening one takes about as long as this many jobs.
constexpr size_t jobsForEachConnection = 4;

struct JobList {
    void workOff(MongoSession &session)
    {
        for (size_t index; (index = next++) < jobs.size();) {
            if (!jobs[index](session))
                next = jobs.size();
        }
    }

    std::vector<std::function<bool(MongoSession &)>> jobs;
    std::atomic<size_t> next = 0;
};

/// A server that takes no further connection costs time only: no job is taken before it has answered.
void joinIn(JobList &list, const MongoTarget &target, const std::stop_token &stop)
try {
    MongoClient client(target);
    client.ping();
    MongoSession session(client, stop);
    list.workOff(session);
} catch (const std::exception &error) {
    logInfo("MongoEngine", "No further connection: " + errorMessage(error));
}

}

void runSideBySide(MongoSession &session, std::vector<std::function<bool(MongoSession &)>> jobs)
{
    const auto list = std::make_shared<JobList>(std::move(jobs));
    for (size_t count = std::min(list->jobs.size() / jobsForEachConnection, mostFurtherConnections); count > 0; --count)
        AbandonableCall([list, target = session.target(), stop = session.stopToken()] { joinIn(*list, target, stop); });
    list->workOff(session);
}
