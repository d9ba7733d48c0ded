#pragma once

#include "model/SchemaInfo.h"
#include "model/connection/Connection.h"
#include "snapshot/copy/planning/LocalSnapshotExecutionError.h"
#include "snapshot/copy/planning/LocalSnapshotPlan.h"
#include "snapshot/copy/privacy/SanitizationRule.h"

#include <QFuture>
#include <stop_token>

class PostgreSQLEngine;

struct LocalSnapshotExecutionOptions {
    int insertBatchSize = 200;
};

struct LocalSnapshotExecutionResult {
    /// Sorted.
    QList<SnapshotTablePlan> tables;
    int totalRows = 0;
};

/// Copies the rows of a reviewed plan. It keeps transactions open, so both engines are the run's own.
struct LocalSnapshotExecutor {
    std::shared_ptr<PostgreSQLEngine> sourceEngine;
    std::shared_ptr<PostgreSQLEngine> destinationEngine;
    SchemaInfo sourceSchema;
    SchemaInfo destinationSchema;
    Connection destinationConnection;
    SnapshotPlanningLimits limits;
    LocalSnapshotExecutionOptions options;
    /// A further session on the source, for GivingWay.
    std::shared_ptr<PostgreSQLEngine> sourceWatcher;

    /// Works on a thread of its own, with a copy of this executor. After a failure or a stop nothing has been
    /// committed, and neither engine is in a transaction.
    QFuture<LocalSnapshotExecutionResult> execute(LocalSnapshotPlan plan, SnapshotSanitizationRules rules,
                                                  QByteArray transformKey, std::stop_token stop = {}) const;
};

struct SnapshotSchemas {
    SchemaInfo source;
    SchemaInfo destination;
};

/// Both at once. The destination's session takes the source's search path first, since that decides how the catalog
/// spells a type: `citext` or `extensions.citext`.
QFuture<SnapshotSchemas> fetchSnapshotSchemas(std::shared_ptr<PostgreSQLEngine> source,
                                              std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop = {});
