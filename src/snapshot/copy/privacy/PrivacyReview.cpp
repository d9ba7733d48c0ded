#include "snapshot/copy/privacy/PrivacyReview.h"

#include "snapshot/copy/privacy/RelatedColumns.h"

void validatePrivacyReview(const QList<SensitiveColumnCandidate> &candidates, const SnapshotSanitizationRules &rules)
{
    QList<SnapshotColumnID> unresolved;
    for (const SensitiveColumnCandidate &candidate : candidates) {
        const auto rule = rules.find(candidate.id);
        if (rule == rules.end() || (candidate.requiresExplicitReview && *rule == SnapshotSanitizationRule::preserve))
            unresolved.append(candidate.id);
    }
    if (!unresolved.isEmpty())
        throw SnapshotPrivacyError::unresolvedColumns(unresolved);
}

void validateRelatedColumnRules(const QList<SnapshotRelationship> &relationships,
                                const QSet<SnapshotTableID> &plannedTables, const SnapshotSanitizationRules &rules)
{
    QSet<SnapshotColumnID> mismatched;
    for (const auto &[source, referenced] : relatedColumns(relationships, plannedTables)) {
        const SnapshotSanitizationRule one = rules.value(source);
        const SnapshotSanitizationRule other = rules.value(referenced);
        if (one != other && !(one.keepsValues() && other.keepsValues()))
            mismatched << source << referenced;
    }
    if (mismatched.isEmpty())
        return;
    QList<SnapshotColumnID> columns = mismatched.values();
    std::ranges::sort(columns, &SnapshotColumnID::isListedBefore);
    throw SnapshotPrivacyError::relationshipRuleMismatch(columns);
}
