/*
 * Turns the relations between parsed entities into columns, foreign keys, indexes and junction
 * tables. resolveRelations changes the table of the entity that holds the key, while
 * junctionTables leaves the entity alone and returns new tables. Both find the target by its class
 * name and let joinColumns pair each key column with the one it refers to. What cannot be
 * determined is recorded as a reason on the entity or junction, so that the rest can still be
 * used.
 */
#include "drift/check/typeorm/Relations.h"

#include "drift/check/source/Identifiers.h"
#include "drift/check/typeorm/Support.h"
#include "drift/check/typeorm/Unclear.h"
#include "model/sql/CanonicalSQL.h"

namespace typeorm {

namespace {

/// Null for one that is not found, or of which not all is known.
const ParsedEntity *targetOf(const Decorator &relation, const EntitiesByName &entities)
{
    // `() => User` and `type => User` have "=>" just before their last token; otherwise a string
    // such as 'User' is expected. Anything else, like `() => models.User`, is looked up under an
    // empty name.
    const SourceTokens target = relation.arguments.value(0);
    const bool isArrow = target.size() > 2 && target[target.size() - 2].is(u"=>");
    return entities.value(isArrow ? target.back().text.toString() : stringValue(target).value_or(""));
}

/// What a key consists of: a column here, and the one that it refers to, which may be unknown.
struct JoinColumn {
    // `property` is the name of a property in the target, not of a column. It is empty where
    // neither the options nor a single primary key tell it. `referenced` is a copy, so it does not
    // follow later changes to the target.
    SourceArguments options;
    QString property;
    std::optional<ColumnDefinition> referenced;
};

/// `written` are the options of one column, or a list of them; nothing for the whole primary key.
QList<JoinColumn> joinColumns(const QList<SourceArguments> &written, const ParsedEntity *target)
{
    const QStringList primaryKey = target ? target->primaryKeyProperties : QStringList();
    const auto referring = [&](const SourceArguments &options, const QString &property) {
        const ColumnDefinition *column = target ? target->columnOf(property) : nullptr;
        return JoinColumn { options, property, column ? std::optional(*column) : std::nullopt };
    };
    QList<JoinColumn> columns;
    for (const SourceArguments &options : written) {
        // Only a primary key of one property can fill in for a missing `referencedColumnName`;
        // with two there is no telling which is meant.
        const QString onlyKey = primaryKey.size() == 1 ? primaryKey.first() : QString();
        columns << referring(options, stringValue(options[u"referencedColumnName"]).value_or(onlyKey));
    }
    // A key of two properties gives two columns. An unknown target, or one without a primary key,
    // gives none, which callers take as not understood.
    if (written.isEmpty()) {
        for (const QString &property : primaryKey)
            columns << referring({}, property);
    }
    return columns;
}

/// Of `{ name: 'a' }` or `[{ name: 'a' }, { name: 'b' }]`.
QList<SourceArguments> optionsIn(SourceTokens value)
{
    QList<SourceArguments> options;
    for (const SourceTokens item : listItems(value)) {
        if (!item.empty() && item[0].isGroup('{'))
            options << SourceArguments(item[0].children, u":");
    }
    return options;
}

bool makesForeignKeys(const Decorator &relation)
{
    // Keys are made unless the option is literally `false`.
    return !relation.options.is(u"createForeignKeyConstraints", u"false");
}

/// One whose target is unknown refers to a table without a name.
ForeignKeyInfo foreignKey(const TableInfo &table, const QString &column, const ParsedEntity *target,
                          const QString &targetColumn)
{
    // The column is still passed on when the table is unknown. The name made here is for a key of
    // one column; addRelation replaces it.
    const bool isKnown = target && target->isNamed;
    return { .name = table.name + '_' + column + "_fk",
             .sourceColumn = column,
             .referencedSchema = isKnown ? target->table.schema : "",
             .referencedTable = isKnown ? target->table.name : "",
             .referencedColumn = targetColumn };
}

void addRelation(ParsedEntity &entity, const Member &member, const Decorator &relation, const EntitiesByName &entities,
                 const Naming &naming)
{
    checkSupported(member);
    const ParsedEntity *target = targetOf(relation, entities);
    const Decorator *join = member.decorator(u"JoinColumn");
    QList<SourceArguments> written = join ? optionsIn(join->arguments.value(0)) : QList<SourceArguments>();
    // A list of columns stands in the first argument, while a single object is held as the
    // decorator's own options.
    if (join && (!join->options.named.isEmpty()))
        written << join->options;
    const QList<JoinColumn> columns = joinColumns(written, target);
    const QString place = entity.declaration.name + '.' + member.name;
    // Thrown before anything is added, so the table stays as it was.
    if (columns.isEmpty())
        throw Unclear("the relation " + place, member.fileName);

    TableInfo &table = entity.table;
    const bool isKey = relation.options.is(u"primary", u"true"); // until TypeORM 0.3
    QStringList names;
    for (const auto &[options, property, referenced] : columns) {
        // A written name wins. Otherwise a member `author` that refers to `id` hands "author_id"
        // to the naming. With neither name nor property there is nothing to build on, and the
        // relation is given up.
        const auto given = stringValue(options[u"name"]);
        if (!given && property.isEmpty())
            throw Unclear("the relation " + place, member.fileName);
        const QString name = given.value_or(naming.joinColumn(member.name + '_' + property));
        const QString type = referenced ? referenced->dataType : unknownType;
        // A column that is also declared as a property keeps all but its type.
        if (const auto declared = std::ranges::find(table.columns, name, &ColumnDefinition::name);
            declared != table.columns.end())
            declared->dataType = type;
        else
            table.columns.append({ .name = name,
                                   .dataType = type,
                                   .isNullable = !isKey && !relation.options.is(u"nullable", u"false"),
                                   .isPrimaryKey = isKey,
                                   .position = int(table.columns.size()) });
        // Runs parallel to `columns`: the loop over the foreign keys uses the same position in
        // both.
        names << name;
    }
    // Lets an index that names the relation find its column, so it has to happen before the
    // declared indexes are added. Of a composite key only the first column is kept.
    entity.columnsByProperty.insert(member.name, names.first());

    // A composite key gives one entry per column. They share a name, made from the first column,
    // and `position` gives their order: 0, 1 and so on.
    for (int position = 0; makesForeignKeys(relation) && position < names.size(); ++position) {
        const JoinColumn &column = columns[position];
        ForeignKeyInfo constraint
            = foreignKey(table, names[position], target, column.referenced ? column.referenced->name : "");
        constraint.name = stringValue(column.options[u"foreignKeyConstraintName"])
                              .value_or(table.name + '_' + names.first() + "_fk");
        // Upper case makes 'cascade' and 'CASCADE' the same.
        constraint.onDelete = stringValue(relation.options[u"onDelete"]).value_or("RESTRICT").toUpper();
        constraint.onUpdate = stringValue(relation.options[u"onUpdate"]).value_or("NO ACTION").toUpper();
        constraint.position = position;
        table.foreignKeys.append(constraint);
    }
    // One index over all columns of the key, since only together do they have to be unique.
    if (relation.name == u"OneToOne")
        table.indexes.append({ table.name + '_' + names.first() + "_unique", names, true, "btree" });
}

// The member must have a `@JoinTable`, which is dereferenced without a test; junctionTables sees
// to that. A table comes back even if the target is unknown, with partlyKnownBecause set.
Junction junctionTable(const ParsedEntity &owner, const Member &member, const Decorator &relation,
                       const EntitiesByName &entities, const Naming &naming)
{
    const ParsedEntity *target = targetOf(relation, entities);
    const Decorator &join = *member.decorator(u"JoinTable");
    const SourceArguments &options = join.options;
    const auto name = stringValue(options[u"name"]);
    // An owner "post" with a member `tags` and a target "tag" gives "post_tags_tag". The prefix
    // goes in front of a written name as well, but only the derived one is put in snake case.
    const QString start = owner.baseName + '_' + member.name + '_';
    Junction junction { .table = { .name = naming.tablePrefix
                                       + name.value_or(snakeCased(start + (target ? target->baseName : ""))),
                                   .schema = stringValue(options[u"schema"]).value_or(owner.table.schema) } };
    junction.isSynchronized = owner.isSynchronized && !options.is(u"synchronize", u"false");
    // True where an option is there but cannot be read as a plain string, or where a `database` is
    // set. Name and place of the table are then uncertain.
    const bool isComputed = !join.arguments.isEmpty() || options.has(u"database") || (options.has(u"name") && !name)
        || (options.has(u"schema") && !stringValue(options[u"schema"]));
    // A written name is enough without a target; a derived one needs a target whose own name is
    // known.
    junction.isNamed = !isComputed && owner.isNamed && (name || (target && target->isNamed));
    const QString place = owner.declaration.name + '.' + member.name + " in " + member.fileName;
    if (isComputed || !target)
        junction.partlyKnownBecause = "the relation " + place;

    QList<std::pair<const ParsedEntity *, JoinColumn>> columns;
    // The owner's columns come before the target's, and the numbering below depends on that order.
    // The target may be null here, which joinColumns allows for.
    for (const auto &[side, key] :
         { std::pair { &owner, QString("joinColumn") }, { target, QString("inverseJoinColumn") } }) {
        // Both spellings are read: `joinColumn` and `joinColumns`.
        const QList<SourceArguments> written = optionsIn(options[key]) + optionsIn(options[QString(key + 's')]);
        const QList<JoinColumn> ofSide = joinColumns(written, side);
        if (ofSide.isEmpty())
            junction.partlyKnownBecause = "the relation " + place;
        for (const JoinColumn &column : ofSide)
            columns.append({ side, column });
    }
    // All names are gathered before a column is added, because the numbering has to know whether a
    // name comes again later.
    QStringList names;
    for (const auto &[side, column] : std::as_const(columns)) {
        const auto given = stringValue(column.options[u"name"]);
        // A name that is set but not readable must not fall back to the derived one, which would
        // be wrong. Unknown names stay empty.
        const bool isKnown = given || (side && column.referenced && !column.options.has(u"name"));
        names << (isKnown ? given.value_or(naming.joinColumn((side ? side->baseName : "") + '_'
                                                             + (column.referenced ? column.referenced->name : "")))
                          : QString());
    }
    for (int index = 0; index < names.size(); ++index) {
        const auto &[side, column] = columns[index];
        // The column is left out, and the reason tells that the table is incomplete.
        if (names[index].isEmpty()) {
            junction.partlyKnownBecause = "the relation " + place;
            continue;
        }
        // Those of an entity that is joined to itself are numbered.
        const QString name = names.count(names[index]) == 1
            ? names[index]
            : names[index] + '_' + QString::number(names.first(index).count(names[index]) + 1);
        TableInfo &table = junction.table;
        // The columns of both sides form the primary key together, so none may be null.
        table.columns.append({ .name = name,
                               .dataType = column.referenced ? column.referenced->dataType : unknownType,
                               .isNullable = false,
                               .isPrimaryKey = true,
                               .position = int(table.columns.size()) });
        table.indexes.append({ table.name + '_' + name + "_idx", { name }, false, "btree" });
        if (makesForeignKeys(relation))
            table.foreignKeys.append(
                foreignKey(table, name, side, column.referenced ? column.referenced->name : QString()));
    }
    return junction;
}

}

void resolveRelations(ParsedEntity &entity, const EntitiesByName &entities, const Naming &naming)
{
    for (const Member &member : std::as_const(entity.declaration.members)) {
        const Decorator *relation = member.decorator(u"ManyToOne");
        // A `@OneToOne` has a column only on the side with the `@JoinColumn`; the other side adds
        // nothing to its table.
        if (!relation && member.decorator(u"JoinColumn"))
            relation = member.decorator(u"OneToOne");
        if (!relation)
            continue;
        // Caught for each member, so that one unclear relation does not keep the others from being
        // added.
        try {
            addRelation(entity, member, *relation, entities, naming);
        } catch (const Unclear &reason) {
            entity.concede(errorMessage(reason));
        }
    }
}

QList<Junction> junctionTables(const ParsedEntity &entity, const EntitiesByName &entities, const Naming &naming)
{
    QList<Junction> junctions;
    for (const Member &member : entity.declaration.members) {
        // Only the side with the `@JoinTable` makes the table; otherwise a relation declared on
        // both sides would give two.
        if (const Decorator *relation = member.decorator(u"ManyToMany"); relation && member.decorator(u"JoinTable"))
            junctions << junctionTable(entity, member, *relation, entities, naming);
    }
    return junctions;
}

}
