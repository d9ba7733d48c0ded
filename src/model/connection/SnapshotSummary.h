#pragma once

#include "model/connection/Connection.h"

/// "From Shop · 1,234 rows · 5 tables · 2 hr. ago", without what is not known.
QString summaryOf(const ManagedSnapshotMetadata &snapshot);

/// After a deletion that failed: what stays if the snapshot is only taken off the list.
QString leftBehindText(const Connection &snapshot);
