#include "snapshot/copy/planning/SnapshotReader.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/GivingWay.h"
#include "snapshot/copy/planning/BlockingWork.h"

using namespace std::chrono_literals;

// The source may be production, which comes first.
static constexpr auto longestRead = 5s;

/// Of the tables that this transaction has read, those that were written anew after it began and before it came to them.
/// It then finds them empty. A function knows the present file, a query that of the transaction's beginning.
static constexpr auto outrunTables
    = "SELECT FROM pg_catalog.pg_locks LEFT JOIN pg_catalog.pg_class c ON c.oid = relation "
      "WHERE pid = pg_catalog.pg_backend_pid() AND locktype = 'relation' AND (c.oid IS NULL OR relkind = 'r' "
      "AND relfilenode <> 0 AND relfilenode IS DISTINCT FROM pg_catalog.pg_relation_filenode(c.oid))";

SnapshotSelection SnapshotReader::select(const SchemaRelationshipGraph &graph, const SnapshotPlanningLimits &limits,
                                         const QList<SnapshotRoot> &roots, const SnapshotRelationshipPolicies &policies,
                                         const std::stop_token &stop) const
{
    const DatabaseValue longestWait
        = blockFor(engine->queryPreservingNumerics(GivingWay::longestWaitQuery, stop)).value(0, 0);
    GivingWay givingWay(watcher, engine->sessionName());
    while (true) {
        bool isOutrun = false;
        try {
            blockFor(
                engine->beginReadOnlySnapshot(longestRead, std::chrono::milliseconds(longestWait.asInteger()), stop));
            const RollbackAtEnd rollback(*engine);
            const SnapshotRowSource source(*engine, batchSize);
            const SnapshotSelection selection
                = LocalSnapshotClosureBuilder { graph, source, limits }.build(roots, policies, stop);
            isOutrun = blockFor(engine->queryPreservingNumerics(outrunTables, stop)).rows->count() > 0;
            if (!isOutrun)
                return selection;
            throw Error("Tables of the source were written anew while they were read. Try again.");
        } catch (const std::exception &) {
            if (stop.stop_requested() || !blockFor(givingWay.callsForNewAttempt(stop, isOutrun)))
                throw;
        }
        blockFor(engine->connect(stop));
    }
}
