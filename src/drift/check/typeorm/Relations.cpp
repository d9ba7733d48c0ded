#include "drift/check/typeorm/Relations.h"

#include "drift/check/source/Identifiers.h"
#include "drift/check/typeorm/Refusal.h"

namespace typeorm {

namespace {

constexpr auto manyToMany = "many-to-many relation";

/// `kind` is how the message calls the relation.
const ParsedEntity &targetOf(const Member &member, const Decorator &relation, const EntitiesByName &entities,
                             const QString &kind)
{
    const SourceTokens arrow = relation.arguments.value(0);
    const bool isArrow = arrow.size() > 2 && arrow[arrow.size() - 2].is(u"=>");
    const ParsedEntity *target = isArrow ? entities.value(arrow.back().text.toString()) : nullptr;
    if (!target)
        throw refusal("cannot resolve the target entity for a " + kind + " in " + member.fileName + '.');
    if (member.name.isEmpty())
        throw refusal("could not determine the " + kind + " property in " + member.fileName + '.');
    return *target;
}

/// The property that a join column refers to; empty when there is not exactly one.
QString referencedProperty(const SourceArguments &joinColumn, const ParsedEntity &target)
{
    if (joinColumn.has(u"referencedColumnName"))
        return stringValue(joinColumn[u"referencedColumnName"]).value_or("");
    return target.primaryKeyProperties.size() == 1 ? target.primaryKeyProperties.first() : QString();
}

bool makesForeignKeys(const Decorator &relation)
{
    return !relation.options.is(u"createForeignKeyConstraints", u"false");
}

ForeignKeyInfo foreignKey(const TableInfo &table, const QString &column, const TableInfo &target,
                          const QString &targetColumn)
{
    return { .name = table.name + '_' + column + "_fk",
             .sourceColumn = column,
             .referencedSchema = target.schema,
             .referencedTable = target.name,
             .referencedColumn = targetColumn };
}

void addRelation(ParsedEntity &entity, const Member &member, const Decorator &relation, const EntitiesByName &entities)
{
    const ParsedEntity &target = targetOf(member, relation, entities, "relation");
    const Decorator *join = member.decorator(u"JoinColumn");
    if (join && !join->arguments.isEmpty())
        throw refusal("does not yet model composite @JoinColumn arrays safely in " + member.fileName + '.');
    const SourceArguments options = join ? join->options : SourceArguments();
    const QString key = referencedProperty(options, target);
    if (!target.columnOf(key))
        throw refusal("cannot resolve a single referenced column for " + entity.declaration.name + '.' + member.name
                      + '.');
    const ColumnDefinition referenced = *target.columnOf(key);

    TableInfo &table = entity.table;
    const QString name = stringValue(options[u"name"]).value_or(camelCased(member.name + '_' + key));
    // A column that is also declared as a property keeps all but its type.
    if (const auto declared = std::ranges::find(table.columns, name, &ColumnDefinition::name);
        declared != table.columns.end())
        declared->dataType = referenced.dataType;
    else
        table.columns.append({ .name = name,
                               .dataType = referenced.dataType,
                               .isNullable = !relation.options.is(u"nullable", u"false"),
                               .position = int(table.columns.size()) });
    entity.columnsByProperty.insert(member.name, name);

    if (!makesForeignKeys(relation))
        return;
    ForeignKeyInfo constraint = foreignKey(table, name, target.table, referenced.name);
    constraint.name = stringValue(options[u"foreignKeyConstraintName"]).value_or(constraint.name);
    constraint.onDelete = stringValue(relation.options[u"onDelete"]).value_or("RESTRICT").toUpper();
    constraint.onUpdate = stringValue(relation.options[u"onUpdate"]).value_or("NO ACTION").toUpper();
    table.foreignKeys.append(constraint);
    if (relation.name == u"OneToOne")
        table.indexes.append({ table.name + '_' + name + "_unique", { name }, true, "btree" });
}

SourceArguments joinColumnOptions(const Member &member, const SourceArguments &joinTable, const QString &key)
{
    const SourceTokens value = joinTable[key];
    if (joinTable.has(QString(key + 's')) || (!value.empty() && !value[0].isGroup('{')))
        throw refusal("does not yet model composite many-to-many join columns safely in " + member.fileName + '.');
    const SourceArguments options(value.empty() ? SourceTokens() : value[0].children, u":");
    if (options.has(u"name") && !stringValue(options[u"name"]))
        throw notModelled("computed arguments of @JoinTable", member.fileName);
    return options;
}

QString junctionName(const ParsedEntity &owner, const Member &member, const ParsedEntity &target)
{
    return stringValue(member.decorator(u"JoinTable")->options[u"name"])
        .value_or(snakeCased(owner.table.name + '_' + member.name + '_' + target.table.name));
}

TableInfo junctionTable(const ParsedEntity &owner, const Member &member, const Decorator &relation,
                        const EntitiesByName &entities)
{
    const ParsedEntity &target = targetOf(member, relation, entities, manyToMany);
    const SourceArguments &options = member.decorator(u"JoinTable")->options;
    if (options.has(u"schema") || options.has(u"database"))
        throw refusal("does not yet model schema/database-qualified @JoinTable metadata safely in " + member.fileName
                      + '.');

    const QString property = owner.declaration.name + '.' + member.name;
    TableInfo table { .name = junctionName(owner, member, target), .schema = owner.table.schema };
    for (const auto &[side, key] : { std::pair { &owner, "joinColumn" }, { &target, "inverseJoinColumn" } }) {
        const SourceArguments joinColumn = joinColumnOptions(member, options, key);
        const ColumnDefinition *referenced = side->columnOf(referencedProperty(joinColumn, *side));
        if (!referenced)
            throw refusal("cannot resolve single-column primary/referenced keys for " + property + '.');
        const QString name
            = stringValue(joinColumn[u"name"]).value_or(camelCased(side->table.name + '_' + referenced->name));
        if (table.column(name))
            throw refusal("cannot safely infer duplicate junction column names for " + property
                          + "; specify distinct joinColumn names.");
        table.columns.append({ .name = name,
                               .dataType = referenced->dataType,
                               .isNullable = false,
                               .isPrimaryKey = true,
                               .position = int(table.columns.size()) });
        table.indexes.append({ table.name + '_' + name + "_idx", { name }, false, "btree" });
        if (makesForeignKeys(relation))
            table.foreignKeys.append(foreignKey(table, name, side->table, referenced->name));
    }
    return table;
}

}

void resolveRelations(ParsedEntity &entity, const EntitiesByName &entities)
{
    for (const Member &member : std::as_const(entity.declaration.members)) {
        if (const Decorator *relation = member.decorator(u"ManyToOne"))
            addRelation(entity, member, *relation, entities);
        else if (member.decorator(u"OneToOne") && member.decorator(u"JoinColumn"))
            addRelation(entity, member, *member.decorator(u"OneToOne"), entities);
    }
}

QList<Junction> junctionTables(const ParsedEntity &entity, const EntitiesByName &entities)
{
    QList<Junction> junctions;
    for (const Member &member : entity.declaration.members) {
        const Decorator *relation = member.decorator(u"ManyToMany"), *join = member.decorator(u"JoinTable");
        if (!relation || !join)
            continue;
        if (entity.isSynchronized && !join->options.is(u"synchronize", u"false"))
            junctions.append({ junctionTable(entity, member, *relation, entities), true });
        else
            junctions.append(
                { { .name = junctionName(entity, member, targetOf(member, *relation, entities, manyToMany)) }, false });
    }
    return junctions;
}

}
