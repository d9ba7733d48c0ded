#include "snapshot/copy/planning/SnapshotReader.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/GivingWay.h"
#include "snapshot/copy/planning/BlockingWork.h"

using namespace std::chrono_literals;

// The source may be production, which comes first.
static constexpr auto longestRead = 5s;

SnapshotSelection SnapshotReader::select(const SchemaRelationshipGraph &graph, const SnapshotPlanningLimits &limits,
                                         const QList<SnapshotRoot> &roots, const SnapshotRelationshipPolicies &policies,
                                         const std::stop_token &stop) const
{
    const QString name = GivingWay::newSessionName();
    const auto nameSession = [&] { blockFor(engine->executeCommand("SET application_name = '" + name + '\'', stop)); };
    nameSession();
    const DatabaseValue longestWait
        = blockFor(engine->queryPreservingNumerics(GivingWay::longestWaitQuery, stop)).value(0, 0);
    GivingWay givingWay(watcher, name);
    while (true) {
        try {
            blockFor(
                engine->beginReadOnlySnapshot(longestRead, std::chrono::milliseconds(longestWait.asInteger()), stop));
            const RollbackAtEnd rollback(*engine);
            const SnapshotRowSource source(*engine, batchSize);
            return LocalSnapshotClosureBuilder { graph, source, limits }.build(roots, policies, stop);
        } catch (const std::exception &) {
            if (stop.stop_requested() || !blockFor(givingWay.callsForNewAttempt()))
                throw;
        }
        blockFor(engine->connect(stop));
        nameSession();
    }
}
