/*
 * Builds, for one column at a time, the function that replaces its values. It starts from
 * ColumnSanitizer and wraps that in layers: shapes for columns that refused the usual substitutes,
 * a choice among listed values, lower case for caseless keys, and last the removal of padding,
 * which therefore acts first on a value. Limits, refusals and caselessness spread along foreign
 * keys, so that joined columns are treated alike. A function keeps the refusals it was built with,
 * so after `adaptTo` it has to be asked for again.
 */
#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include "snapshot/copy/planning/Padding.h"
#include "snapshot/copy/privacy/substitutes/ColumnSanitizer.h"
#include "snapshot/copy/privacy/substitutes/ShapedSubstitutes.h"
#include "snapshot/copy/privacy/substitutes/Substitutes.h"

#include <QRandomGenerator>

namespace {

/// Columns that foreign keys join share the smallest limit among them, so that their substitutes stay equal.
QHash<SnapshotColumnID, qint64> characterLengthLimits(const SchemaRelationshipGraph &graph,
                                                      const QSet<SnapshotTableID> &tables)
{
    QHash<SnapshotColumnID, qint64> limits;
    for (const SnapshotTableID &table : tables) {
        for (const ColumnDefinition &column : graph.tables.value(table).columns) {
            if (const auto limit = SnapshotColumnType(column).characterLimit)
                limits.insert({ table, column.name }, *limit);
        }
    }
    const QList<RelatedColumns> pairs = relatedColumns(graph.relationships, tables);
    // One pass is not enough where keys form a chain. With limits a 40, b 30, c 20 and the pairs
    // a-b, b-c, the first pass sets a to 30 and b to 20, the second sets a to 20, and the third
    // finds nothing to do. Limits only ever fall, so the loop ends.
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = false;
        for (const auto &[source, referenced] : pairs) {
            const qint64 one = limits.value(source, Substitutes::noLimit);
            const qint64 other = limits.value(referenced, Substitutes::noLimit);
            if (one == other)
                continue;
            limits.insert(one < other ? referenced : source, std::min(one, other));
            hasChanged = true;
        }
    }
    return limits;
}

/// The columns that foreign keys join to a citext key.
QSet<SnapshotColumnID> caselessKeys(const SchemaRelationshipGraph &graph, const QList<RelatedColumns> &pairs)
{
    QSet<SnapshotColumnID> keys;
    for (const auto &[source, referenced] : pairs) {
        const ColumnDefinition *column = graph.tables.find(referenced.table)->column(referenced.column);
        // Only the referenced side is tested, and `withRelated` spreads the result. A text column
        // that refers to a citext key must lose its case too, or "Ann" there would part from "ann"
        // in the key.
        if (column && SnapshotColumnType(*column).ignoresCase)
            keys << referenced;
    }
    return withRelated(keys, pairs);
}

DatabaseValue inLowerCase(const DatabaseValue &value)
{
    return value.kind() == DatabaseValue::Kind::text ? DatabaseValue::text(value.asText().toLower()) : value;
}

}

SnapshotSanitizer::SnapshotSanitizer(QByteArray key, SnapshotSanitizationRules rules,
                                     const SchemaRelationshipGraph &graph, const QSet<SnapshotTableID> &plannedTables)
    : m_key(std::move(key)),
      m_rules(std::move(rules)),
      m_characterLimits(characterLengthLimits(graph, plannedTables)),
      m_relatedColumns(relatedColumns(graph.relationships, plannedTables)),
      m_shapedSubstitutes(std::make_shared<ShapedSubstitutes>(m_key))
{
    // Set in the body because m_caselessKeys is declared before m_relatedColumns: an initializer
    // would read the pairs before they exist.
    m_caselessKeys = caselessKeys(graph, m_relatedColumns);
}

bool SnapshotSanitizer::adaptTo(const SnapshotRefusals &refusals)
{
    const SnapshotRefusals before = m_refusals;
    for (const auto &[column, lists] : refusals.asKeyValueRange()) {
        const SnapshotSanitizationRule::Kind rule = m_rules.value(column).kind;
        // These rules write one fixed value, which no shape could change.
        if (rule == SnapshotSanitizationRule::null || rule == SnapshotSanitizationRule::placeholder)
            continue;
        for (const SnapshotColumnID &joined : withRelated({ column }, m_relatedColumns)) {
            // Indexing makes an entry even where `lists` is empty, and the entry alone turns on
            // shapes in `substitution`. Hence whole hashes are compared at the end, and the same
            // refusals given twice yield false.
            QList<QStringList> &known = m_refusals[joined];
            std::ranges::copy_if(lists, std::back_inserter(known),
                                 [&known](const QStringList &list) { return !known.contains(list); });
        }
    }
    return m_refusals != before;
}

SnapshotSanitizer::Substitution SnapshotSanitizer::substitution(const SnapshotTableID &table,
                                                                const ColumnDefinition &column) const
{
    const SnapshotColumnID id { table, column.name };
    const SnapshotSanitizationRule rule = m_rules.value(id);
    if (rule.keepsValues())
        return {};
    const qint64 limit = m_characterLimits.value(id, Substitutes::noLimit);
    const SnapshotColumnType type(column);
    Substitution substitute = ColumnSanitizer(m_key, rule, table, column, limit);
    QList<QStringList> lists = m_refusals.value(id);
    if (m_refusals.contains(id)) {
        substitute = [usual = substitute, shaped = m_shapedSubstitutes,
                      shape = SubstituteShape(rule.kind, type, limit, lists)](const DatabaseValue &value) {
            // The usual substitute is computed first even if a shape replaces it: this throws
            // where the rule cannot be applied, and a value that it leaves alone, such as NULL,
            // stays alone. It also serves where no shape is found.
            const DatabaseValue substitute = usual(value);
            return substitute == value ? value : (*shaped)(value, shape).value_or(substitute);
        };
    }
    // A pair such as "0" and "100" for an integer column is a range, not a choice of two values.
    // The shape above already has it.
    lists.removeIf([&type](const QStringList &list) { return SubstituteShape::boundsIn(list, type).has_value(); });
    for (QStringList &list : lists)
        list.removeIf([](const QString &text) { return text.startsWith('^') || text.endsWith('%'); }); // no values
    // Put first because `substitutionAmong` keeps the first list in which a value occurs, so the
    // enum's own list outranks one from a check.
    if (type.is(SnapshotColumnType::enumeration) && rule == SnapshotSanitizationRule::redact)
        lists.prepend(*column.enumValues);
    substitute = substitutionAmong(lists, id, substitute);
    // Keys that the server takes for equal must get one substitute, however they are spelled.
    if (m_caselessKeys.contains(id))
        substitute = [substitute](const DatabaseValue &value) { return substitute(inLowerCase(value)); };
    if (isPadded(&column))
        substitute = [substitute](const DatabaseValue &value) { return substitute(withoutPadding(value)); };
    return substitute;
}

/// For what is one of a few values that the schema lists. Where equal ones got equal substitutes, whoever knows how
/// common each is could tell them apart, so chance decides for each row; only the values of a key change places.
SnapshotSanitizer::Substitution SnapshotSanitizer::substitutionAmong(const QList<QStringList> &lists,
                                                                     const SnapshotColumnID &column,
                                                                     const Substitution &other) const
{
    // An empty list among the refusals makes the column count as a key, as does a foreign key that
    // joins it to another column.
    const bool isKey
        = m_refusals.value(column).contains(QStringList()) || withRelated({ column }, m_relatedColumns).size() > 1;
    QHash<QString, QStringList> choices;
    for (const QStringList &list : lists) {
        QStringList shuffled = list;
        // Sorting by keyed digest gives an order that only the key determines. If a, b, c are
        // sorted as c, a, b, then a becomes c, b becomes a and c becomes b: no two values of a key
        // meet.
        std::ranges::sort(shuffled, {}, [digest = KeyedDigest(m_key)](const QString &value) {
            return digest(DatabaseValue::text(value), "listed");
        });
        // A list of one offers no choice, so its value is left to `other`.
        for (qsizetype place = 0; list.size() > 1 && place < list.size(); ++place) {
            if (!choices.contains(list[place]))
                choices.insert(list[place], isKey ? QStringList(shuffled[place]) : list);
        }
    }
    if (choices.isEmpty())
        return other;
    // For a key the stored list has one entry, so bounded(1) gives 0 and the result is the same
    // for each row. NULL and values in no list go to `other`.
    return [choices, other](const DatabaseValue &value) {
        const auto listed = value.isNull() ? choices.cend() : choices.constFind(value.description());
        return listed == choices.cend()
            ? other(value)
            : DatabaseValue::text((*listed)[QRandomGenerator::system()->bounded(listed->size())]);
    };
}
