/*
 * Keeps one rule for each column of the planned tables that it lists, and works out which rules a
 * column can take. Columns start in m_candidates or m_unsuspected with a suggested rule in
 * m_rules, and propose moves them from the second list to the first when there is a reason to show
 * them. Columns that foreign keys join are looked up in m_joined, so that a choice for one reaches
 * the others. A required candidate whose rule is preserve is still open; setOption settles it.
 * checkedRules validates the whole set before it is handed to a copy.
 */
#include "snapshot/views/bring/model/PrivacyChoices.h"

#include "snapshot/copy/privacy/PrivacyReview.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

using Rule = SnapshotSanitizationRule;

QString optionLabel(SnapshotPrivacyRuleOption option)
{
    switch (option) {
    case Rule::preserve: return "Choose…";
    case Rule::safeToPreserve: return "Keep original";
    case Rule::fakeEmail: return "Replace email";
    case Rule::fakeName: return "Replace name";
    case Rule::fakePhone: return "Replace phone";
    case Rule::fakeIPAddress: return "Replace IP";
    case Rule::shiftDate: return "Shift date";
    case Rule::null: return "Set NULL";
    // Both share the label below. suggestedOption turns placeholder into redact, so the two are
    // one choice to the user.
    case Rule::redact:
    case Rule::placeholder: break;
    }
    return "Redact";
}

/// What is offered before "Redact".
static std::optional<SnapshotPrivacyRuleOption> leadingOption(SensitiveDataCategory category)
{
    switch (category) {
    case SensitiveDataCategory::email: return Rule::fakeEmail;
    case SensitiveDataCategory::personName: return Rule::fakeName;
    case SensitiveDataCategory::phone: return Rule::fakePhone;
    case SensitiveDataCategory::ipAddress: return Rule::fakeIPAddress;
    case SensitiveDataCategory::birthDate: return Rule::shiftDate;
    // No substitute suits these in general, so the open choice leads. availableOptions drops it
    // where no review is required.
    case SensitiveDataCategory::freeText:
    case SensitiveDataCategory::json:
    case SensitiveDataCategory::unknown: return Rule::preserve;
    case SensitiveDataCategory::postalAddress:
    case SensitiveDataCategory::credential:
    case SensitiveDataCategory::identity: break;
    }
    return std::nullopt;
}

static SnapshotPrivacyRuleOption suggestedOption(const SensitiveColumnCandidate &candidate)
{
    // Gives the suggestion in the form in which options are offered, so that it can be compared
    // with them and with the current choice.
    return candidate.suggestedRule.kind == Rule::placeholder ? Rule::redact : candidate.suggestedRule.kind;
}

PrivacyChoices::PrivacyChoices(SchemaRelationshipGraph graph, QSet<SnapshotTableID> plannedTables)
    : m_graph(std::move(graph)),
      m_plannedTables(std::move(plannedTables)),
      m_candidates(detectSensitiveColumns(m_graph, m_plannedTables)),
      m_unsuspected(unsuspectedColumns(m_graph, m_plannedTables, m_candidates))
{
    for (const SensitiveColumnCandidate &candidate : m_candidates + m_unsuspected)
        m_rules[candidate.id] = suggestedOption(candidate);
    const QList<RelatedColumns> pairs = relatedColumns(m_graph.relationships, m_plannedTables);
    for (const auto &[source, referenced] : pairs) {
        // The set found for one column is stored under each of its members, so later pairs of the
        // same group are skipped. If orders.customer_id and invoices.customer_id both refer to
        // customers.id, the first pair stores all three and the second finds its work done.
        if (m_joined.contains(source))
            continue;
        const QSet<SnapshotColumnID> joined = withRelated({ source }, pairs);
        for (const SnapshotColumnID &column : joined)
            m_joined.insert(column, joined);
    }
}

QList<SensitiveColumnCandidate> PrivacyChoices::reviewRequiredCandidates() const
{
    auto candidates = m_candidates;
    candidates.removeIf([](const auto &candidate) { return !candidate.requiresExplicitReview; });
    return candidates;
}

QList<SensitiveColumnCandidate> PrivacyChoices::automaticCandidates() const
{
    auto candidates = m_candidates;
    candidates.removeIf([](const auto &candidate) { return candidate.requiresExplicitReview; });
    return candidates;
}

QList<SensitiveColumnCandidate> PrivacyChoices::unsuspected(bool areIDs) const
{
    auto columns = m_unsuspected;
    columns.removeIf([&](const auto &column) { return isID(m_graph, column.id) != areIDs; });
    return columns;
}

QList<SensitiveColumnCandidate> PrivacyChoices::unresolvedCandidates() const
{
    auto candidates = reviewRequiredCandidates();
    // Only preserve means undecided. safeToPreserve keeps the values too, but as a decision, and
    // so is not listed.
    candidates.removeIf([this](const auto &candidate) { return option(candidate.id) != Rule::preserve; });
    return candidates;
}

QList<SnapshotPrivacyRuleOption> PrivacyChoices::availableOptions(const SensitiveColumnCandidate &candidate) const
{
    const bool isGenerated = columnOf(candidate.id).generation == ColumnGeneration::stored;
    if (isGenerated && candidate.suggestedRule == Rule::safeToPreserve)
        return { Rule::safeToPreserve }; // what it is computed from is listed too
    // The order is that of display. Keeping the original comes after these, and for a credential
    // only if no other option is left or the column is generated.
    QList<SnapshotPrivacyRuleOption> options { Rule::redact, Rule::null };
    if (const auto leading = leadingOption(candidate.category);
        leading && (leading != Rule::preserve || candidate.requiresExplicitReview))
        options.prepend(*leading);
    // setOption writes to all joined columns, so an option has to suit each of them. A nullable
    // orders.customer_id loses "Set NULL" when it is joined to a customers.id that is not
    // nullable.
    options.removeIf([&](SnapshotPrivacyRuleOption option) {
        return !std::ranges::all_of(joinedTo(candidate.id), [&](const auto &column) { return takes(column, option); });
    });
    // No rule reaches a generated column, so it has to stay where its inputs do.
    if (candidate.category != SensitiveDataCategory::credential || options.isEmpty() || isGenerated)
        options << Rule::safeToPreserve;
    // A suggestion may have come along a foreign key from a column of another kind.
    if (!options.contains(suggestedOption(candidate)))
        options.prepend(suggestedOption(candidate));
    return options;
}

bool PrivacyChoices::takes(const SnapshotColumnID &id, SnapshotPrivacyRuleOption option) const
{
    const ColumnDefinition column = columnOf(id);
    const SnapshotColumnType type(column);
    // Type, nullability and earlier refusals each have a veto. A refusal counts for one pair of
    // column and option, so the other options of that column stay open.
    return type.allows(option) && (option != Rule::redact || type.canBeRedacted())
        && (option != Rule::null || column.isNullable) && !m_refused.contains({ id, option });
}

ColumnDefinition PrivacyChoices::columnOf(const SnapshotColumnID &id) const
{
    // The column must exist in m_graph, since neither lookup is checked. Callers with names from
    // elsewhere test m_rules first, as proposeAgain does.
    return *m_graph.tables.find(id.table)->column(id.column);
}

void PrivacyChoices::setOption(const SnapshotColumnID &column, SnapshotPrivacyRuleOption option)
{
    for (const SnapshotColumnID &joined : joinedTo(column))
        m_rules[joined] = option;
}

void PrivacyChoices::setOptionOfUnresolved(SnapshotPrivacyRuleOption option)
{
    // The loop runs over a copy, so settling candidates on the way does not disturb it. A
    // candidate that was settled through a joined one merely gets the same option again.
    for (const SensitiveColumnCandidate &candidate : unresolvedCandidates()) {
        if (availableOptions(candidate).contains(option))
            setOption(candidate.id, option);
    }
}

void PrivacyChoices::refuse(const QSet<SnapshotColumnID> &columns)
{
    QSet<SnapshotColumnID> refused;
    for (const SnapshotColumnID &column : columns)
        refused += joinedTo(column);
    // The current option has to be recorded before propose overwrites it with preserve; otherwise
    // the wrong one would be ruled out.
    for (const SnapshotColumnID &column : refused)
        m_refused.insert({ column, option(column) });
    propose(Rule::preserve, refused, "The database does not allow the substitutes that were chosen before.");
}

void PrivacyChoices::propose(SnapshotPrivacyRuleOption option, const QSet<SnapshotColumnID> &columns,
                             const QString &reason)
{
    const auto isAsked = [&](const SensitiveColumnCandidate &candidate) { return columns.contains(candidate.id); };
    // Copied before they are removed, after which the loop below treats moved columns and older
    // candidates alike.
    std::ranges::copy_if(m_unsuspected, std::back_inserter(m_candidates), isAsked);
    m_unsuspected.removeIf(isAsked);
    for (SensitiveColumnCandidate &candidate : m_candidates) {
        if (!isAsked(candidate))
            continue;
        m_rules[candidate.id] = option;
        candidate.suggestedRule = option;
        // Any option but preserve is a finished proposal, which puts the column among the
        // automatic candidates.
        candidate.requiresExplicitReview = option == Rule::preserve;
        candidate.reason = reason;
    }
}

void PrivacyChoices::proposeAgain(const QList<ReplacedColumn> &replaced)
{
    for (const auto &[schema, table, column, rule, position] : replaced) {
        SnapshotColumnID id { { schema, table }, column };
        const TableInfo definition = m_graph.tables.value(id.table);
        // The position is consulted for a name that no longer exists. If "mail" was replaced at
        // position 3 and that place now holds "contact", the entry is applied to "contact", but as
        // a question and not as a replacement.
        const auto atPlace = std::ranges::find(definition.columns, position, &ColumnDefinition::position);
        const bool isRenamed = !definition.column(column) && atPlace != definition.columns.end();
        if (isRenamed)
            id.column = atPlace->name;
        // Leaves out columns that this plan does not list and those whose present rule replaces
        // them already.
        if (!m_rules.contains(id) || !m_rules[id].keepsValues())
            continue;
        // A stored rule that cannot be read becomes preserve, so the user is asked.
        const auto option = fromRawValue<SnapshotPrivacyRuleOption>(rule).value_or(Rule::preserve);
        const QSet<SnapshotColumnID> joined = joinedTo(id);
        const bool isPossible = std::ranges::all_of(joined, [&](const auto &each) { return takes(each, option); });
        propose(isPossible && !isRenamed ? option : Rule::preserve, joined,
                "It was replaced in an earlier copy" + (isRenamed ? " as " + column : QString()) + '.');
    }
}

QList<ReplacedColumn> PrivacyChoices::replacedByHand(QList<ReplacedColumn> earlier) const
{
    for (const SensitiveColumnCandidate &candidate : m_candidates + m_unsuspected) {
        const auto &[table, column] = candidate.id;
        const SnapshotSanitizationRule rule = m_rules.value(candidate.id);
        // A column that is kept now is stored as preserve, which makes proposeAgain ask about it.
        const ReplacedColumn now { table.schema, table.name, column,
                                   rawValue(rule.keepsValues() ? Rule::preserve : rule.kind),
                                   columnOf(candidate.id).position };
        // A known entry is brought up to date whatever the rule is now. A new one is added only
        // where the user replaced what the suggestion would have kept; a suggested replacement
        // needs no memory. Entries for tables outside this plan stay untouched.
        const auto known = std::ranges::find_if(earlier, [&](const ReplacedColumn &each) {
            return SnapshotColumnID { { each.schema, each.table }, each.column } == candidate.id;
        });
        if (known != earlier.end())
            *known = now;
        else if (!rule.keepsValues() && candidate.suggestedRule.keepsValues())
            earlier.append(now);
    }
    return earlier;
}

void PrivacyChoices::takeOver(const PrivacyChoices &earlier)
{
    // Who has reviewed the columns of a table once looks for no others among those that nothing speaks against.
    const auto isKnown = [&](const SnapshotColumnID &column) { return earlier.m_rules.contains(column); };
    QSet<SnapshotColumnID> added;
    for (const SensitiveColumnCandidate &candidate : m_unsuspected) {
        // A column counts as new only in a table that was reviewed before, and only if none of its
        // joined columns was known. With a single option there is nothing to ask.
        if (earlier.m_plannedTables.contains(candidate.id.table)
            && std::ranges::none_of(joinedTo(candidate.id), isKnown) && availableOptions(candidate).size() > 1)
            added.insert(candidate.id);
    }
    propose(Rule::preserve, added, "It was not there at the last review.");

    QHash<SnapshotColumnID, SnapshotPrivacyRuleOption> chosen;
    for (const SensitiveColumnCandidate &candidate : earlier.m_candidates + earlier.m_unsuspected) {
        // Only departures from the suggestion count as choices. An email column switched to "Keep
        // original" carries that over, while an untouched one follows the new suggestion.
        if (const auto option = earlier.option(candidate.id); option != suggestedOption(candidate))
            chosen.insert(candidate.id, option);
    }
    for (const SensitiveColumnCandidate &candidate : m_candidates + m_unsuspected) {
        // Comes after the proposals, so an explicit choice overrides them. If the column no longer
        // offers it, the new suggestion stands.
        if (const auto option = chosen.find(candidate.id);
            option != chosen.end() && availableOptions(candidate).contains(*option))
            setOption(candidate.id, *option);
    }
}

SnapshotSanitizationRules PrivacyChoices::checkedRules() const
{
    // All three checks have to pass before the rules leave this class: the reviewed candidates,
    // the joined columns and the generated ones.
    validatePrivacyReview(m_candidates, m_rules);
    validateRelatedColumnRules(m_graph.relationships, m_plannedTables, m_rules);
    validateGeneratedColumnRules(m_graph, m_plannedTables, m_candidates, m_rules);
    return m_rules;
}

PrivacyTally PrivacyChoices::tally() const
{
    PrivacyTally tally;
    for (const SnapshotSanitizationRule &rule : m_rules)
        tally.replaced += rule.keepsValues() ? 0 : 1;
    // Only candidates count as kept, while replacements count among all columns. With four
    // candidates, three of them replaced, and one other column replaced by hand, the result is
    // four replaced and one kept.
    for (const SensitiveColumnCandidate &candidate : m_candidates)
        tally.kept += m_rules.value(candidate.id).keepsValues() ? 1 : 0;
    return tally;
}
