#pragma once

#include "model/connection/Connection.h"
#include "snapshot/copy/privacy/RelatedColumns.h"
#include "snapshot/copy/privacy/SensitiveColumns.h"

/// What the user can choose for a column. `preserve` stands for "not chosen yet".
using SnapshotPrivacyRuleOption = SnapshotSanitizationRule::Kind;

QString optionLabel(SnapshotPrivacyRuleOption option);

/// How many columns of a copy are replaced, and how many are kept though they look sensitive.
struct PrivacyTally {
    int replaced = 0;
    int kept = 0;
};

/// The sensitive columns of a plan and the others, and the rule that each has at present: at first the suggested
/// one.
class PrivacyChoices {
public:
    PrivacyChoices() = default;
    PrivacyChoices(SchemaRelationshipGraph graph, QSet<SnapshotTableID> plannedTables);

    const QList<SensitiveColumnCandidate> &candidates() const { return m_candidates; }
    QList<SensitiveColumnCandidate> reviewRequiredCandidates() const;
    QList<SensitiveColumnCandidate> automaticCandidates() const;
    /// Those that nothing speaks against. They are kept unless the user decides otherwise.
    QList<SensitiveColumnCandidate> unsuspected(bool areIDs) const;
    /// Those that wait for the user, in the order in which they are shown.
    QList<SensitiveColumnCandidate> unresolvedCandidates() const;

    QList<SnapshotPrivacyRuleOption> availableOptions(const SensitiveColumnCandidate &candidate) const;
    SnapshotPrivacyRuleOption option(const SnapshotColumnID &column) const { return m_rules.value(column).kind; }
    /// Also for all columns that foreign keys join to it, since they must still match.
    void setOption(const SnapshotColumnID &column, SnapshotPrivacyRuleOption option);
    /// For all that wait for the user and offer it.
    void setOptionOfUnresolved(SnapshotPrivacyRuleOption option);
    /// The destination took no substitutes for these. They now wait for another choice.
    void refuse(const QSet<SnapshotColumnID> &columns);
    /// What was replaced by hand in earlier copies is proposed to be replaced again, or asked about.
    void proposeAgain(const QList<ReplacedColumn> &replaced);
    /// What to propose the next time, after what was replaced in earlier copies. One that is kept now will be asked about.
    QList<ReplacedColumn> replacedByHand(QList<ReplacedColumn> earlier) const;
    /// What the user chose in an earlier plan stays for each column that still offers it. Columns that its tables have got
    /// since wait for a choice, unless they are replaced anyway.
    void takeOver(const PrivacyChoices &earlier);

    /// Throws SnapshotPrivacyError for choices that the copy would refuse.
    SnapshotSanitizationRules checkedRules() const;
    PrivacyTally tally() const;

private:
    bool takes(const SnapshotColumnID &id, SnapshotPrivacyRuleOption option) const;
    ColumnDefinition columnOf(const SnapshotColumnID &id) const;
    QSet<SnapshotColumnID> joinedTo(const SnapshotColumnID &column) const { return m_joined.value(column, { column }); }
    /// `preserve` asks for a choice.
    void propose(SnapshotPrivacyRuleOption option, const QSet<SnapshotColumnID> &columns, const QString &reason);

    SchemaRelationshipGraph m_graph;
    QSet<SnapshotTableID> m_plannedTables;
    QList<SensitiveColumnCandidate> m_candidates;
    QList<SensitiveColumnCandidate> m_unsuspected;
    SnapshotSanitizationRules m_rules;
    /// For each column of a foreign key all that such keys join, itself among them.
    QHash<SnapshotColumnID, QSet<SnapshotColumnID>> m_joined;
    QSet<std::pair<SnapshotColumnID, SnapshotPrivacyRuleOption>> m_refused;
};
