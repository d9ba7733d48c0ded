#pragma once

#include "model/connection/Connection.h"

/// "4 columns replaced, 2 kept that may be private"
QString privacySummary(qint64 replacedColumns, qint64 keptColumns);

/// "From Shop · 1,234 rows · 5 tables · 4 columns replaced · 2 hr. ago", without what is not known.
QString summaryOf(const ManagedSnapshotMetadata &snapshot);

/// After a deletion that failed: what stays if the snapshot is only taken off the list.
QString leftBehindText(const Connection &snapshot);
