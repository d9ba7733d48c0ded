/*
 * Checks the chosen sanitization rules against the suspected columns, the foreign keys and the
 * generated columns, and throws where they do not hold. The three checks are independent and
 * change nothing. The first two gather the offending columns before they throw, while the last
 * stops at the first generated column that fails.
 */
#include "snapshot/copy/privacy/PrivacyReview.h"

#include "snapshot/copy/privacy/RelatedColumns.h"

void validatePrivacyReview(const QList<SensitiveColumnCandidate> &candidates, const SnapshotSanitizationRules &rules)
{
    QList<SnapshotColumnID> unresolved;
    for (const SensitiveColumnCandidate &candidate : candidates) {
        const auto rule = rules.find(candidate.id);
        // Where review is required, `preserve` counts as no decision, just like a missing rule;
        // another rule settles it.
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
        // Two different rules pass if both keep the values, as equal originals still match.
        if (one != other && !(one.keepsValues() && other.keepsValues()))
            mismatched << source << referenced;
    }
    if (mismatched.isEmpty())
        return;
    QList<SnapshotColumnID> columns = mismatched.values();
    // A set has no dependable order, so the columns are sorted for the error.
    std::ranges::sort(columns, &SnapshotColumnID::isListedBefore);
    throw SnapshotPrivacyError::relationshipRuleMismatch(columns);
}

void validateGeneratedColumnRules(const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &plannedTables,
                                  const QList<SensitiveColumnCandidate> &candidates,
                                  const SnapshotSanitizationRules &rules)
{
    for (const TableInfo &table : graph.tables) {
        const SnapshotTableID id = snapshotTableID(table);
        if (!plannedTables.contains(id))
            continue;
        const auto isReplaced = [&](const QString &column) { return !rules.value({ id, column }).keepsValues(); };
        const auto isUnsuspected = [&](const QString &column) {
            const SnapshotColumnID input { id, column };
            return std::ranges::none_of(
                candidates, [&](const auto &candidate) { return candidate.id == input && !candidate.isOnlyInput; });
        };
        for (const ColumnDefinition &column : table.columns) {
            if (!isReplaced(column.name))
                continue;
            QStringList kept = columnsComputedFrom(table, column);
            // With no input replaced, every input is at fault. With one replaced, only private
            // ones are: for inputs `a` (replaced) and `b` (kept), the column passes unless `b` is
            // a candidate without `isOnlyInput`.
            if (kept.removeIf(isReplaced) > 0)
                kept.removeIf(isUnsuspected);
            if (!kept.isEmpty())
                throw SnapshotPrivacyError::unsupportedSanitization(
                    { id, column.name }, "the server computes it from columns that are kept (" + kept.join(", ") + ')');
        }
    }
}
