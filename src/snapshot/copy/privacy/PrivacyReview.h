#pragma once

#include "snapshot/copy/privacy/SensitiveColumns.h"

// What must hold before any row is copied. Each throws a SnapshotPrivacyError that names the columns at fault.

/// Every candidate has a rule, and where it needs review, one that the user chose.
void validatePrivacyReview(const QList<SensitiveColumnCandidate> &candidates, const SnapshotSanitizationRules &rules);

/// Both ends of each foreign key between planned tables have the same rule, so that they still match afterwards.
void validateRelatedColumnRules(const QList<SnapshotRelationship> &relationships,
                                const QSet<SnapshotTableID> &plannedTables, const SnapshotSanitizationRules &rules);

/// A generated column that is to be replaced is computed from at least one that is, and from none that is kept although it
/// is private by itself. Else private originals would arrive in it.
void validateGeneratedColumnRules(const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &plannedTables,
                                  const QList<SensitiveColumnCandidate> &candidates,
                                  const SnapshotSanitizationRules &rules);
