#include "snapshot/copy/privacy/SensitiveColumns.h"

#include "snapshot/copy/privacy/NameWords.h"
#include "snapshot/copy/privacy/PrivateNames.h"
#include "snapshot/copy/privacy/RelatedColumns.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;
using Type = SnapshotColumnType;
using Candidates = QHash<SnapshotColumnID, SensitiveColumnCandidate>;

constexpr SensitiveFinding jsonDocument {
    Category::json, Rule::preserve,
    "JSON can contain nested personal or secret values that column-name heuristics cannot exhaustively classify."
};
constexpr SensitiveFinding nestedValue {
    Category::json, Rule::preserve,
    "This type can contain nested personal or secret values that column-name heuristics cannot exhaustively classify."
};
constexpr SensitiveFinding freeText {
    Category::freeText, Rule::preserve,
    "Free-form text can contain personal data that cannot be safely inferred from schema metadata alone."
};
constexpr SensitiveFinding networkAddress { Category::ipAddress, Rule::fakeIPAddress, "It holds IP addresses." };
constexpr SensitiveFinding searchVector { Category::unknown, Rule::preserve,
                                          "A search vector keeps the words of the text it was made from." };
constexpr SensitiveFinding besidePerson { Category::unknown, Rule::preserve,
                                          "Beside other personal data, this may belong to a person." };
constexpr SensitiveFinding nameOfPerson { Category::personName, Rule::fakeName,
                                          "The table's name suggests that these are names of people." };
constexpr SensitiveFinding illegibleName { Category::unknown, Rule::preserve,
                                           "A name in this script says nothing about what it holds." };

/// These hold nothing but what the schema itself spells out.
bool hasFixedValues(const Type &type) { return type.family == Type::enumeration || type.is(Type::boolean); }

ColumnContent contentOf(const Type &type)
{
    if (type.isNested())
        return ColumnContent::nested;
    return type.family == Type::text || type.is(Type::bytea) ? ColumnContent::words : ColumnContent::single;
}

const SensitiveFinding *classifySensitiveColumn(const ColumnDefinition &column, const Type &type, bool isOfPeople)
{
    if (hasFixedValues(type))
        return nullptr;
    if (type.family == Type::network)
        return &networkAddress;
    const NameWords name(column.name);
    const ColumnContent content = contentOf(type);
    const SensitiveFinding *finding = findPrivateName(name, content);
    if (!finding && type.isDomain) // as in "contact email_address"
        finding = findPrivateName(NameWords(type.name), content);
    const bool isUncertain = finding && finding->rule == Rule::preserve;
    if (finding && !(isUncertain && (column.generation || type.isNested())))
        return finding;
    if (type.isNested())
        return type.family == Type::json ? &jsonDocument : &nestedValue;
    if (column.generation)
        return nullptr;
    if (type.is(Type::tsvector))
        return &searchVector;
    if (content != ColumnContent::words)
        return nullptr;
    if (isNameOfFreeText(name))
        return &freeText;
    if (type.is(Type::bytea))
        return &nestedValue;
    if (name.isIllegible())
        return &illegibleName;
    if (isOfPeople && name.isName())
        return &nameOfPerson;
    return isNameBesidePerson(name) ? &besidePerson : nullptr;
}

Rule::Kind suggestedRule(const SensitiveFinding &finding, const Type &type)
{
    if (finding.rule != Rule::redact && type.allows(finding.rule))
        return finding.rule;
    return type.canBeRedacted() ? Rule::redact : Rule::preserve;
}

/// A column that refers to a key holds what the key does, whoever its own name speaks of: "created_by" holds an id.
void addDirectCandidates(Candidates &candidates, const TableInfo &table, const QSet<SnapshotColumnID> &references)
{
    QList<SensitiveColumnCandidate> names;
    const NameWords tableName(table.name);
    const bool isOfPeople = tableName.endInPeople();
    bool isPersonal = isOfPeople;
    for (const ColumnDefinition &column : table.columns) {
        if (references.contains({ snapshotTableID(table), column.name }))
            continue;
        const Type type(column);
        const SensitiveFinding *finding = classifySensitiveColumn(column, type, isOfPeople);
        const NameWords name(column.name);
        const bool isNameOfThing = tableName.endInThings() && name.endIn(u"name") && !name.namePerson();
        if (!finding || (isNameOfThing && (finding->category == Category::personName || finding == &besidePerson)))
            continue;
        const Rule::Kind rule = suggestedRule(*finding, type);
        const SensitiveColumnCandidate candidate {
            .id = { snapshotTableID(table), column.name },
            .category = finding->category,
            .suggestedRule = rule,
            .requiresExplicitReview = rule == Rule::preserve,
            .reason = finding->reason + QString(type.canBeRedacted() ? "" : " Its type cannot be redacted."),
        };
        isPersonal |= finding->rule != Rule::preserve;
        if (finding == &besidePerson)
            names.append(candidate);
        else
            candidates.insert(candidate.id, candidate);
    }
    if (!isPersonal)
        return;
    for (const SensitiveColumnCandidate &name : names)
        candidates.insert(name.id, name);
}

/// No rule reaches a generated column: the copy's server computes it anew, so what it is made of needs the review.
void addInputsOfGeneratedCandidates(Candidates &candidates, const TableInfo &table)
{
    for (const ColumnDefinition &column : table.columns) {
        const SnapshotColumnID generated { snapshotTableID(table), column.name };
        if (!candidates.contains(generated))
            continue;
        for (const QString &name : columnsComputedFrom(table, column)) {
            const SnapshotColumnID input { generated.table, name };
            if (candidates.contains(input) || hasFixedValues(Type(*table.column(name))))
                continue;
            candidates.insert(input,
                              { .id = input,
                                .requiresExplicitReview = true,
                                .reason = "Sensitive column " + generated.description() + " is computed from it." });
        }
    }
}

void spreadAlongForeignKeys(Candidates &candidates, const SchemaRelationshipGraph &graph)
{
    // One rule for all that a key joins: the most certain one, or else that of the first category.
    const auto weighsMore = [](const SensitiveColumnCandidate &one, const SensitiveColumnCandidate &other) {
        return std::pair(one.requiresExplicitReview, one.category)
            < std::pair(other.requiresExplicitReview, other.category);
    };
    const auto spread = [&](const SnapshotColumnID &from, const SnapshotColumnID &to) {
        if (!candidates.contains(from) || (candidates.contains(to) && !weighsMore(candidates[from], candidates[to])))
            return false;
        const ColumnDefinition *column = graph.tables.find(to.table)->column(to.column);
        if (!column || hasFixedValues(Type(*column)))
            return false;
        SensitiveColumnCandidate related = candidates.value(from);
        related.id = to;
        related.reason = "Related by foreign key to sensitive column " + from.description() + '.';
        candidates.insert(to, related);
        return true;
    };
    const QList<RelatedColumns> pairs = relatedColumns(graph.relationships);
    for (bool hasGrown = true; hasGrown;) {
        hasGrown = false;
        for (const auto &[source, referenced] : pairs)
            hasGrown |= spread(source, referenced) || spread(referenced, source);
    }
}

}

QList<SensitiveColumnCandidate> detectSensitiveColumns(const SchemaRelationshipGraph &graph,
                                                       const QSet<SnapshotTableID> &plannedTables)
{
    // A finding can reach a planned table through others that are not.
    Candidates candidates;
    QSet<SnapshotColumnID> references;
    for (const RelatedColumns &pair : relatedColumns(graph.relationships))
        references.insert(pair.source);
    for (const TableInfo &table : graph.tables) {
        addDirectCandidates(candidates, table, references);
        addInputsOfGeneratedCandidates(candidates, table);
    }
    spreadAlongForeignKeys(candidates, graph);

    QList<SensitiveColumnCandidate> planned = candidates.values();
    planned.removeIf([&](const auto &candidate) { return !plannedTables.contains(candidate.id.table); });
    std::ranges::sort(planned, &SnapshotColumnID::isListedBefore, &SensitiveColumnCandidate::id);
    return planned;
}

QList<SensitiveColumnCandidate> unsuspectedColumns(const SchemaRelationshipGraph &graph,
                                                   const QSet<SnapshotTableID> &plannedTables,
                                                   const QList<SensitiveColumnCandidate> &sensitive)
{
    QSet<SnapshotColumnID> suspected;
    for (const SensitiveColumnCandidate &candidate : sensitive)
        suspected.insert(candidate.id);
    QList<SensitiveColumnCandidate> others;
    for (const SnapshotTableID &table : plannedTables) {
        for (const ColumnDefinition &column : graph.tables.value(table).columns) {
            if (!suspected.contains({ table, column.name }))
                others.append(
                    { .id = { table, column.name }, .suggestedRule = Rule::safeToPreserve, .reason = column.dataType });
        }
    }
    std::ranges::sort(others, &SnapshotColumnID::isListedBefore, &SensitiveColumnCandidate::id);
    return others;
}
