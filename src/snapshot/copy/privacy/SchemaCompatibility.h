#pragma once

#include "model/SchemaInfo.h"
#include "model/SnapshotRoot.h"

#include <QSet>

/// Why the destination cannot take the source's rows of these tables as they are: one sentence for each difference,
/// sorted. Empty when it can.
QStringList checkSchemaCompatibility(const SchemaInfo &sourceSchema, const SchemaInfo &destinationSchema,
                                     const QSet<SnapshotTableID> &plannedTables);
