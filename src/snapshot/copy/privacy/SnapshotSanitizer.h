#pragma once

#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "snapshot/copy/privacy/RelatedColumns.h"
#include "snapshot/copy/privacy/SanitizationRule.h"

#include <functional>
#include <memory>

class ShapedSubstitutes;

/// Replaces values by substitutes that fit their columns. Under one key equal values get equal substitutes, so joins
/// still match; without the key nobody can tell which value a substitute stands for.
class SnapshotSanitizer {
public:
    /// Takes any value of its column, NULL too. Throws SnapshotPrivacyError when the rule cannot be applied to it: no
    /// value passes because sanitizing failed. For one thread at a time.
    using Substitution = std::function<DatabaseValue(const DatabaseValue &)>;

    SnapshotSanitizer(QByteArray key, SnapshotSanitizationRules rules, const SchemaRelationshipGraph &graph,
                      const QSet<SnapshotTableID> &plannedTables);

    /// Ask once for each column, not for each row. Empty for a column whose values are kept.
    Substitution substitution(const SnapshotTableID &table, const ColumnDefinition &column) const;

    /// For columns that refuse the usual substitutes: theirs now keep the shape of the originals and what the schema itself
    /// spells out, as do those of all that foreign keys join to them. False where that changes nothing.
    bool adaptTo(const SnapshotRefusals &refusals);

private:
    Substitution substitutionAmong(const QList<QStringList> &lists, const SnapshotColumnID &column,
                                   const Substitution &other) const;

    QByteArray m_key;
    SnapshotSanitizationRules m_rules;
    QHash<SnapshotColumnID, qint64> m_characterLimits;
    QSet<SnapshotColumnID> m_caselessKeys;
    QList<RelatedColumns> m_relatedColumns;
    SnapshotRefusals m_refusals;
    std::shared_ptr<ShapedSubstitutes> m_shapedSubstitutes;
};
