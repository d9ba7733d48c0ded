#include "snapshot/copy/privacy/SensitiveColumns.h"

#include "model/sql/CanonicalSQL.h"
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
constexpr SensitiveFinding person { Category::personName, Rule::preserve, "It may say who somebody is." };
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

QString singular(const QString &name) { return name.endsWith('s') ? name.chopped(1) : name; }

/// Where others are "varchar", this was chosen for texts without a limit, such as settings or what a doctor writes.
bool isLongText(const ColumnDefinition &column, const TableInfo &table)
{
    return column.dataType == "text" && !NameWords(column.name).endInAspect()
        && std::ranges::any_of(table.columns, [](const ColumnDefinition &other) {
               return canonicalSQLType(other.dataType, DatabaseType::postgresql).startsWith("varchar");
           });
}

const SensitiveFinding *classifySensitiveColumn(const ColumnDefinition &column, const Type &type,
                                                const TableInfo &table, const NameWords &tableName)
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
    if (!finding && name.isGeneral()) {
        const auto atEnd = std::max(content, ColumnContent::nested);
        if (!tableName.endIn(u"post")) // "invitations.code", but "posts.code" is no post code
            finding = findPrivateName(NameWords(singular(table.name) + '_' + column.name), atEnd);
        if (!finding)
            finding = findPrivateName(tableName, atEnd); // "passports.number"
    }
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
    if (isNameOfFreeText(name) || (name.isName() && namesAreFreeText(tableName)))
        return &freeText;
    if (type.is(Type::bytea))
        return &nestedValue;
    if (name.isIllegible())
        return &illegibleName;
    if (tableName.endInPeople() && name.isName())
        return &nameOfPerson;
    if (name.endInPeople() || name.endIn(u"by edby"))
        return &person;
    if (isNameBesidePerson(name))
        return &besidePerson;
    return isLongText(column, table) ? &freeText : nullptr;
}

Rule::Kind suggestedRule(const SensitiveFinding &finding, const Type &type)
{
    if (finding.rule != Rule::redact && type.allows(finding.rule))
        return finding.rule;
    return type.canBeRedacted() ? Rule::redact : Rule::preserve;
}

/// In "plans" a name is the plan's, but a first or last name is not.
bool isNameOfThing(const SensitiveFinding &finding, const NameWords &name, const NameWords &tableName)
{
    if (!tableName.endInThings())
        return false;
    return finding.category == Category::personName
        ? name.endIn(u"displayname")
        : (&finding == &besidePerson || &finding == &freeText) && name.endIn(u"name title");
}

/// What refers to a key holds what the key does. So "created_by" is nobody's name, and an "address" may be an "id".
bool tellsOfKey(const SensitiveFinding &finding, const QString &referenced)
{
    return finding.category == Category::personName || &finding == &besidePerson
        || QStringList { "id", "guid", "uuid" }.contains(referenced, Qt::CaseInsensitive);
}

void addDirectCandidates(Candidates &candidates, const TableInfo &table,
                         const QHash<SnapshotColumnID, QString> &references, const QList<SnapshotRelationship> &parents)
{
    QList<SensitiveColumnCandidate> names;
    const NameWords tableName(table.name);
    const auto isOfPerson
        = [](const SnapshotRelationship &key) { return NameWords(key.referenced.name).endInPeople(); };
    bool isPersonal = tableName.endInPeople() || std::ranges::any_of(parents, isOfPerson);
    for (const ColumnDefinition &column : table.columns) {
        const SnapshotColumnID id { snapshotTableID(table), column.name };
        const Type type(column);
        const SensitiveFinding *finding = classifySensitiveColumn(column, type, table, tableName);
        if (!finding || isNameOfThing(*finding, NameWords(column.name), tableName)
            || (references.contains(id) && tellsOfKey(*finding, references[id])))
            continue;
        const Rule::Kind rule = suggestedRule(*finding, type);
        const SensitiveColumnCandidate candidate {
            .id = id,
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
                                .isOnlyInput = true,
                                .reason = "Sensitive column " + generated.description() + " is computed from it." });
        }
    }
}

/// Texts of one table that differ only in their number or form.
QList<RelatedColumns> twinColumns(const TableInfo &table)
{
    QHash<QString, SnapshotColumnID> firstByStem;
    QList<RelatedColumns> twins;
    for (const ColumnDefinition &column : table.columns) {
        if (column.generation || !Type(column).is(Type::text))
            continue;
        const SnapshotColumnID id { snapshotTableID(table), column.name };
        const QString stem = NameWords(column.name).stem();
        if (stem.isEmpty())
            continue;
        if (firstByStem.contains(stem))
            twins.append({ id, firstByStem[stem] });
        else
            firstByStem.insert(stem, id);
    }
    return twins;
}

void spreadToRelatedColumns(Candidates &candidates, const SchemaRelationshipGraph &graph)
{
    // One rule for all that belongs together: the most certain one, or else that of the first category.
    const auto weighsMore = [](const SensitiveColumnCandidate &one, const SensitiveColumnCandidate &other) {
        const auto weight = [](const SensitiveColumnCandidate &each) {
            return std::tuple(each.requiresExplicitReview, each.isOnlyInput, each.category);
        };
        return weight(one) < weight(other);
    };
    const auto spread = [&](const SnapshotColumnID &from, const SnapshotColumnID &to, const QString &relation) {
        if (!candidates.contains(from) || (candidates.contains(to) && !weighsMore(candidates[from], candidates[to])))
            return false;
        const ColumnDefinition *column = graph.tables.find(to.table)->column(to.column);
        if (!column || hasFixedValues(Type(*column)))
            return false;
        SensitiveColumnCandidate related = candidates.value(from);
        related.id = to;
        related.reason = relation + " sensitive column " + from.description() + '.';
        candidates.insert(to, related);
        return true;
    };
    const auto spreadAlong = [&](const QList<RelatedColumns> &pairs, const QString &relation) {
        bool hasGrown = false;
        for (const auto &[one, other] : pairs)
            hasGrown |= spread(one, other, relation) || spread(other, one, relation);
        return hasGrown;
    };
    QList<RelatedColumns> twins;
    for (const TableInfo &table : graph.tables)
        twins += twinColumns(table);
    const QList<RelatedColumns> joined = relatedColumns(graph.relationships);
    while (spreadAlong(twins, "Named like") || spreadAlong(joined, "Related by foreign key to")) { }
}

}

QList<SensitiveColumnCandidate> detectSensitiveColumns(const SchemaRelationshipGraph &graph,
                                                       const QSet<SnapshotTableID> &plannedTables)
{
    // A finding can reach a planned table through others that are not.
    Candidates candidates;
    QHash<SnapshotColumnID, QString> references;
    for (const auto &[source, referenced] : relatedColumns(graph.relationships))
        references.insert(source, referenced.column);
    for (const TableInfo &table : graph.tables) {
        addDirectCandidates(candidates, table, references, graph.parentsByTable.value(snapshotTableID(table)));
        addInputsOfGeneratedCandidates(candidates, table);
    }
    spreadToRelatedColumns(candidates, graph);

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
    const auto place = [&graph](const SnapshotColumnID &id) {
        const Type type(*graph.tables.find(id.table)->column(id.column));
        if (isID(graph, id))
            return 3;
        if (contentOf(type) == ColumnContent::single)
            return 2;
        return type.is(Type::text) && !type.characterLimit ? 0 : 1;
    };
    QHash<SnapshotColumnID, int> places;
    for (const SensitiveColumnCandidate &other : others)
        places.insert(other.id, place(other.id));
    std::ranges::sort(others, [&places](const auto &one, const auto &other) {
        const int place = places[one.id], otherPlace = places[other.id];
        return place == otherPlace ? one.id.isListedBefore(other.id) : place < otherPlace;
    });
    return others;
}

bool isID(const SchemaRelationshipGraph &graph, const SnapshotColumnID &id)
{
    const TableInfo &table = *graph.tables.find(id.table);
    const Type type(*table.column(id.column));
    const auto refers = [&id](const SnapshotRelationship &key) { return key.sourceColumns.contains(id.column); };
    const bool isKey = table.primaryKeyColumns().contains(id.column)
        || std::ranges::any_of(graph.parentsByTable.value(id.table), refers);
    const bool isNamedSo = NameWords(id.column).endIn(u"id");
    // A text that is no key may name somebody at another service, as "matrix_user_id" does.
    return type.is(Type::uuid) || (contentOf(type) == ColumnContent::single ? isKey || isNamedSo : isKey && isNamedSo);
}
