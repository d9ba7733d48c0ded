#pragma once

// The parts of the snapshot manager that only show something.

#include "snapshot/copy/provisioning/LocalSnapshotResourceInventory.h"

class QWidget;

/// "48.2 MB", in the units in which Docker counts.
QString diskSizeText(qint64 bytes);

QWidget *makeLoadingNote();
/// The counts and sizes, side by side.
QWidget *makeSummaryStrip(const LocalSnapshotResourceInventory &inventory);
QWidget *makeNoSnapshotsNote();
QWidget *makeOrphanRow(const OrphanLocalSnapshotResource &orphan);
