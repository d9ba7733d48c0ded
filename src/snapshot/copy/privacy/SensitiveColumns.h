#pragma once

#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/privacy/SanitizationRule.h"

enum class SensitiveDataCategory {
    email,
    personName,
    phone,
    postalAddress,
    ipAddress,
    birthDate,
    credential,
    /// The number of a person, an account or a card.
    identity,
    freeText,
    json,
    unknown,
};

/// A column that may hold personal or secret data.
struct SensitiveColumnCandidate {
    SnapshotColumnID id;
    SensitiveDataCategory category = SensitiveDataCategory::unknown;
    SnapshotSanitizationRule suggestedRule;
    /// The user must choose a rule: `preserve` is no choice.
    bool requiresExplicitReview = false;
    /// It is proposed only because a private column is computed from it.
    bool isOnlyInput = false;
    /// Why it is proposed, in a sentence for the user.
    QString reason;

    bool operator==(const SensitiveColumnCandidate &) const = default;
};

/// Judges by names and types alone, and treats both ends of a foreign key alike. Sorted by the columns' descriptions.
QList<SensitiveColumnCandidate> detectSensitiveColumns(const SchemaRelationshipGraph &graph,
                                                       const QSet<SnapshotTableID> &plannedTables);

/// All others, whatever their names and types. They are kept unless the user decides otherwise, and their reason is their
/// type. The more a column can tell, the earlier it comes: free text first, and ids last.
QList<SensitiveColumnCandidate> unsuspectedColumns(const SchemaRelationshipGraph &graph,
                                                   const QSet<SnapshotTableID> &plannedTables,
                                                   const QList<SensitiveColumnCandidate> &sensitive);

/// Whether it only tells rows apart, or refers to them.
bool isID(const SchemaRelationshipGraph &graph, const SnapshotColumnID &id);
