#include "drift/check/typeorm/ParsedEntity.h"

#include "drift/check/source/Identifiers.h"
#include "drift/check/typeorm/Support.h"
#include "drift/check/typeorm/Unclear.h"

namespace typeorm {

namespace {

/// Of `['a', 'b']`, `(post) => [post.a, post.b]` or `(post) => ({ a: 1 })`. An empty name stands for one that is
/// computed.
QStringList listedProperties(SourceTokens list)
{
    const SourceToken *group = &list.back();
    if (group->isGroup('(') && group->children.size() == 1)
        group = &group->children.front();
    QStringList properties;
    for (const SourceTokens item : splitAt(group->children, u",")) {
        const bool isAccess = list.size() > 1 && item.size() == 3 && item[1].is(u".");
        properties << (group->isGroup('{') ? item[0].text.toString()
                           : isAccess      ? item[2].text.toString()
                                           : stringValue(item).value_or(""));
    }
    return properties;
}

}

ParsedEntity::ParsedEntity(DecoratedClass entityClass, DatabaseType dialect, const Naming &naming)
    : declaration(std::move(entityClass))
{
    const Decorator &entity = *declaration.entity();
    isSynchronized = !entity.options.is(u"synchronize", u"false");
    const auto name = entity.leadingString() ? entity.leadingString() : stringValue(entity.options[u"name"]);
    baseName = name.value_or(snakeCased(declaration.tableClass.isEmpty() ? declaration.name : declaration.tableClass));
    table.name = naming.tablePrefix + baseName;
    const bool isPostgreSQL = dialect == DatabaseType::postgresql;
    table.schema = isPostgreSQL ? stringValue(entity.options[u"schema"]).value_or(naming.schema) : "public";
    readWhole(entity, isPostgreSQL);
    if (!naming.unknownRule.isEmpty()) {
        isNamed = false;
        concede(naming.unknownRule);
    }

    for (const Member &member : std::as_const(declaration.members)) {
        if (columnsByProperty.contains(member.name))
            continue;
        try {
            checkSupported(member);
            if (auto parsed = parseColumn(member, naming, dialect))
                addColumn(member.name, std::move(*parsed));
            else if (!member.ownDecorator.isEmpty())
                throw Unclear('@' + member.ownDecorator, member.fileName);
        } catch (const Unclear &reason) {
            concede(errorMessage(reason));
        }
    }
}

void ParsedEntity::readWhole(const Decorator &entity, bool hasSchemas)
{
    if (!declaration.unclearBase.isEmpty())
        concede(declaration.unclearBase);
    try {
        checkSupported(declaration);
    } catch (const Unclear &reason) {
        concede(errorMessage(reason));
    }
    const bool isShorthand
        = std::ranges::any_of(entity.options.positional, [](SourceTokens item) { return item[0].is(u"schema"); });
    const bool hasUnknownSchema
        = hasSchemas && (isShorthand || (entity.options.has(u"schema") && !stringValue(entity.options[u"schema"])));
    const bool isComputed = !entity.arguments.isEmpty() && !entity.leadingString();
    if (entity.name != u"Entity") {
        isNamed = false;
        concede('@' + entity.name.toString());
    }
    if (entity.options.has(u"database") || hasUnknownSchema || isComputed
        || (entity.options.has(u"name") && !stringValue(entity.options[u"name"]))) {
        isNamed = false;
        concede("the arguments of @Entity in " + declaration.fileName);
    }
}

void ParsedEntity::addColumn(const QString &property, ParsedColumn parsed)
{
    const QString name = parsed.column.name;
    parsed.column.position = int(table.columns.size());
    table.columns.append(parsed.column);
    columnsByProperty.insert(property, name);
    if (parsed.column.isPrimaryKey)
        primaryKeyProperties.append(property);
    if (parsed.isUnique)
        table.indexes.append({ table.name + '_' + name + "_unique", { name }, true, "btree" });
}

void ParsedEntity::concede(const QString &reason)
{
    if (partlyKnownBecause.isEmpty())
        partlyKnownBecause = reason;
}

const ColumnDefinition *ParsedEntity::columnOf(const QString &property) const
{
    const auto name = columnsByProperty.find(property);
    return name == columnsByProperty.end() ? nullptr : table.column(*name);
}

void ParsedEntity::addDeclaredIndexes()
{
    const auto addIndexes = [this](const Decorated &owner, const QStringList &ownProperty) {
        for (const Decorator &decorator : owner.decorators) {
            if (decorator.name != u"Index" && decorator.name != u"Unique")
                continue;
            const auto name = decorator.leadingString();
            IndexInfo index { .name = name.value_or(table.name + "_idx_" + QString::number(table.indexes.size())),
                              .isUnique = decorator.name == u"Unique" || decorator.options.is(u"unique", u"true"),
                              .indexType = "btree" };
            // Such an index is made by hand, over columns or expressions that are not told: it is known by its name.
            if (decorator.options.is(u"synchronize", u"false")) {
                if (name)
                    table.indexes.append(index);
                continue;
            }
            const SourceTokens last = decorator.arguments.value(decorator.arguments.size() - 1);
            const bool hasList = !last.empty() && last.back().kind == SourceToken::Kind::group;
            for (const QString &property : hasList ? listedProperties(last) : ownProperty)
                index.columns << columnsByProperty.value(property);
            if (index.columns.isEmpty() || index.columns.contains(QString()))
                concede("the columns of @" + decorator.name.toString() + " in " + owner.fileName);
            else
                table.indexes.append(index);
        }
    };
    addIndexes(declaration, {});
    for (const Member &member : std::as_const(declaration.members))
        addIndexes(member, { member.name });
}

}
