/*
 * Builds the definition of one table, either from a model or from a many-to-many field that needs
 * a joining table. ofModel and joining start with an empty table and fill it through the same
 * helpers for columns, foreign keys and indexes. The type of a relation is that of the key it
 * points to, so columnType and keyType call each other until they reach a plain field. What cannot
 * be read from the source is not guessed: it becomes an unknown type, or marks the table as partly
 * known. Positions and made-up names are counted from what the table already holds, so the order
 * of the calls shows in the result.
 */
#include "drift/check/django/DjangoTable.h"

#include "model/sql/CanonicalSQL.h"

namespace {

using enum DatabaseType;

/// Also of a tuple without parentheses.
QList<SourceTokens> itemsOf(SourceTokens tokens)
{
    return tokens.size() > 1 ? splitAt(tokens, u",") : listItems(tokens);
}

QString plainType(const QString &className, const SourceArguments &arguments, DatabaseType dialect)
{
    const bool isArray = className == u"ArrayField";
    // Both take their type from the field inside, and each level of array adds its own brackets:
    // where CharField is a varchar, ArrayField(CharField(max_length=20)) becomes varchar(20)[]. An
    // inner field that is no readable call leaves the type unknown.
    if (isArray || className == u"GeneratedField") {
        const auto inner = PythonCall::read(isArray ? arguments.at(0, u"base_field") : arguments[u"output_field"]);
        return (inner ? plainType(inner->callee.last(), inner->arguments, dialect) : unknownType)
            + (isArray ? "[]" : "");
    }
    const QString type = knownSQLType(className, "Django", dialect).value_or(unknownType);
    // A max_length that is no plain number leaves the type as it is, and types other than varchar
    // ignore it.
    const auto length = numberValue(arguments[u"max_length"]);
    return length && type.startsWith(u"varchar") ? "varchar(" + *length + ')' : type;
}

QString onDeleteAction(const DjangoField &field)
{
    // Only what follows the last dot is looked up, so models.SET_NULL and SET_NULL are the same.
    // Whatever is not listed, such as DO_NOTHING, counts as NO ACTION.
    static const QHash<QString, QString> actions { { "CASCADE", "CASCADE" },
                                                   { "SET_NULL", "SET NULL" },
                                                   { "PROTECT", "RESTRICT" },
                                                   { "SET_DEFAULT", "SET DEFAULT" } };
    return actions.value(sourceText(field.arguments.at(1, u"on_delete")).toString().section('.', -1), "NO ACTION");
}

// Only a literal False turns the constraint off; a missing or computed value leaves it on.
bool hasConstraint(const DjangoField &field) { return !field.arguments.is(u"db_constraint", u"False"); }

bool hasPlainIndex(const DjangoField &field, const QString &type, DatabaseType dialect)
{
    // MySQL cannot index these without a prefix length, or at all, so Django makes no index even
    // with db_index=True. The types bear their PostgreSQL names here for MySQL too.
    if (dialect == mysql && (type == u"text" || type == u"bytea" || type == u"jsonb"))
        return false;
    // An explicit db_index overrules the default below, by which relations and slugs are indexed.
    if (field.arguments.has(u"db_index"))
        return field.arguments.is(u"db_index", u"True");
    return field.isRelation() || field.className.endsWith(u"SlugField");
}

/// Django leaves a constraint out where the server lacks one of its features.
bool isSupported(const SourceArguments &constraint, DatabaseType dialect)
{
    if (dialect == postgresql)
        return true;
    // A condition makes a partial index, which SQLite has and MySQL lacks.
    return !constraint.has(u"deferrable") && !constraint.has(u"include") && !constraint.has(u"nulls_distinct")
        && (dialect == sqlite || !constraint.has(u"condition"));
}

}

DjangoTable::DjangoTable(DjangoModels &models, const DjangoModel &model, DatabaseType dialect, const QString &name)
    : info { .name = name, .schema = "public" },
      m_models(models),
      m_model(model),
      m_dialect(dialect)
{
}

DjangoTable DjangoTable::ofModel(DjangoModels &models, const DjangoModel &model, DatabaseType dialect)
{
    DjangoTable table(models, model, dialect, model.tableName);
    table.isPartlyKnown = model.hasUnknownBase || model.hasUnknownPart;
    // A many-to-many field lives in a table of its own, and a composite key is no column but a
    // mark on others, which addField sets.
    for (const DjangoField &field : model.fields) {
        if (!field.isManyToMany() && field.className != u"CompositePrimaryKey")
            table.addField(field);
    }
    // Django adds this column by itself; no field declares it.
    if (model.options.contains("order_with_respect_to"))
        table.addColumn({ .name = "_order", .dataType = "integer", .isNullable = false });

    table.addFieldGroups(model.options.value("unique_together"), true);
    table.addFieldGroups(model.options.value("index_together"), false);
    for (const char *option : { "indexes", "constraints" }) {
        for (const SourceTokens declaration : listItems(model.options.value(option)))
            table.addDeclaredIndex(declaration);
    }
    return table;
}

DjangoTable DjangoTable::joining(DjangoModels &models, const DjangoModel &model, const DjangoField &field,
                                 DatabaseType dialect)
{
    // Without a db_table the name is made of both parts: field "tags" of "shop_order" gives
    // "shop_order_tags".
    DjangoTable table(
        models, model, dialect,
        stringValue(field.arguments[u"db_table"]).value_or(models.shortened(model.tableName + '_' + field.name)));
    // That of a package may keep an order there, or more.
    table.isPartlyKnown = field.className != u"ManyToManyField";
    table.addColumn({ .name = "id", .dataType = "bigint", .isNullable = false, .isPrimaryKey = true });

    const DjangoTarget own { model.name, model.tableName, &model }, other = models.target(model, field);
    // A relation from a model to itself would give two columns of one name. For "order" they
    // become "from_order_id" and "to_order_id". Only the names are compared, so models of the same
    // name in two apps get the prefixes too.
    const bool isAmbiguous = own.modelName == other.modelName;
    QStringList pair;
    for (const auto &[side, prefix] : { std::pair { own, "from_" }, { other, "to_" } }) {
        // The model's own side comes first, so its column, key and index are already there when
        // the other side turns out to be unknown.
        if (side.modelName.isEmpty()) {
            table.isPartlyKnown = true;
            return table;
        }
        pair << (isAmbiguous ? prefix : "") + side.modelName + "_id";
        table.addColumn({ .name = pair.last(),
                          .dataType = hasConstraint(field) ? table.keyType(side) : unknownType,
                          .isNullable = false });
        table.addForeignKey(pair.last(), side, field);
        table.addIndex({ pair.last() }, false);
    }
    // Django links the same two rows only once.
    table.addIndex(pair, true);
    return table;
}

QString DjangoTable::columnType(const DjangoModel &owner, const DjangoField &field, int depth) const
{
    // A field class of the project may choose its column type itself, so nothing is derived from
    // its name.
    if (!field.isRelation())
        return field.hasOwnClass ? unknownType : plainType(field.className, field.arguments, m_dialect);
    // Only for a real foreign key does the comparison leave the size of an integer open.
    if (!hasConstraint(field))
        return unknownType;
    return keyType(m_models.target(owner, field), stringValue(field.arguments[u"to_field"]).value_or(""), depth + 1);
}

QString DjangoTable::keyType(const DjangoTarget &target, const QString &fieldName, int depth) const
{
    constexpr int longestChainOfKeys = 20;
    // A key may itself be a relation, as in a one-to-one primary key, and then the search goes on
    // in the next model. The limit ends it where keys point at each other in a circle.
    if (!target.model || depth > longestChainOfKeys)
        return unknownType;
    for (const DjangoField &field : target.model->fields) {
        // Without a to_field the relation points to the primary key.
        if (fieldName.isEmpty() ? field.isPrimaryKey() : field.name == fieldName)
            return columnType(*target.model, field, depth);
    }
    return unknownType;
}

void DjangoTable::addField(const DjangoField &field)
{
    const SourceArguments &arguments = field.arguments;
    const QString name = field.columnName();
    const QString type = columnType(m_model, field);
    const bool hasDefault = arguments.has(u"default") || arguments.has(u"db_default");
    // CompositePrimaryKey("order", "line") marks the columns of both fields as key. The fields are
    // compared by address, so addField must be given one of the model's own fields, not a copy.
    const DjangoField *compositeKey = m_model.field("pk");
    const bool isInCompositeKey
        = compositeKey && std::ranges::any_of(compositeKey->arguments.positional, [&](SourceTokens part) {
              return m_model.field(stringValue(part).value_or("")) == &field;
          });
    // Only a literal null=True counts. Of a default no more than its presence is recorded, since
    // its value may be any Python expression.
    addColumn({ .name = name,
                .dataType = type,
                .isNullable = arguments.is(u"null", u"True") || field.className == u"NullBooleanField"
                    || field.className == u"GeneratedField",
                .defaultValue = hasDefault ? std::optional(unknownDefault) : std::nullopt,
                .isPrimaryKey = field.isPrimaryKey() || isInCompositeKey });
    if (field.isRelation())
        addForeignKey(name, m_models.target(m_model, field), field);
    // The foreign key must be added before this, as a primary key can be a relation. Fields of a
    // composite key do go on to the indexes.
    if (field.isPrimaryKey())
        return;

    const bool isUnique = field.isOneToOne() || arguments.is(u"unique", u"True");
    if (isUnique)
        addIndex({ name }, true);
    // On PostgreSQL a unique text gets a second index, for LIKE.
    const bool isText = type.startsWith(u"varchar") || type == u"text";
    // So a unique varchar has two indexes on PostgreSQL and one elsewhere, while a unique integer
    // has one everywhere. Only fields that are not unique ask hasPlainIndex.
    if (isUnique ? isText && m_dialect == postgresql : hasPlainIndex(field, type, m_dialect))
        addIndex({ name }, false);
}

void DjangoTable::addColumn(ColumnDefinition column)
{
    // Counted before the column is added, so the first one has position 0.
    column.position = int(info.columns.size());
    info.columns << column;
}

void DjangoTable::addForeignKey(const QString &column, const DjangoTarget &target, const DjangoField &field)
{
    if (hasConstraint(field)) {
        // The number is that of the keys before it: "shop_order_customer_fk_0" is the first. The
        // referenced table is empty where the target's name is not known.
        info.foreignKeys.append(
            { .name = info.name + '_' + field.name + "_fk_" + QString::number(info.foreignKeys.size()),
              .sourceColumn = column,
              .referencedTable = target.tableName,
              .referencedColumn = stringValue(field.arguments[u"to_field"]).value_or("id"),
              .onDelete = onDeleteAction(field) });
    }
}

void DjangoTable::addIndex(const QStringList &columns, bool isUnique, const QString &name)
{
    // Unique and plain indexes share one count, so "shop_order_uniq_0" is followed by
    // "shop_order_idx_1".
    const QString madeUpName = info.name + (isUnique ? "_uniq_" : "_idx_") + QString::number(info.indexes.size());
    info.indexes.append({ name.isEmpty() ? madeUpName : name, columns, isUnique, "btree" });
}

void DjangoTable::addIndexOnFields(SourceTokens fieldNames, bool isUnique, const QString &name)
{
    QStringList columns;
    for (const SourceTokens item : itemsOf(fieldNames)) {
        // A minus sign asks for descending order, which is not recorded: "-created" is looked up
        // as "created".
        const DjangoField *field = m_model.field(stringValue(item).value_or("").remove('-'));
        // One unknown field drops the whole index, as one with fewer columns would be a different
        // index.
        if (!field) {
            isPartlyKnown = true;
            return;
        }
        columns << field->columnName();
    }
    addIndex(columns, isUnique, name);
}

void DjangoTable::addFieldGroups(SourceTokens groups, bool isUnique)
{
    const QList<SourceTokens> items = itemsOf(groups);
    // Django takes a single group, ("a", "b"), as well as a list of groups, (("a", "b"), ("c",
    // "d")). A string as first item tells that it is the former.
    if (!items.isEmpty() && stringValue(items[0])) {
        addIndexOnFields(groups, isUnique);
        return;
    }
    for (const SourceTokens group : items)
        addIndexOnFields(group, isUnique);
}

void DjangoTable::addDeclaredIndex(SourceTokens declaration)
{
    const auto call = PythonCall::read(declaration);
    const QString kind = call ? call->callee.last() : "";
    const bool isUnique = kind == u"UniqueConstraint";
    if (!isUnique && !kind.endsWith(u"Index") && kind != u"ExclusionConstraint") {
        // A check constraint has no index, so leaving it out hides nothing here. Any other kind,
        // or an entry that is no readable call, may stand for an index.
        isPartlyKnown |= kind != u"CheckConstraint";
        return;
    }
    const SourceArguments &arguments = call->arguments;
    // The table remains fully known, since Django does not create the constraint on this server.
    if (isUnique && !isSupported(arguments, m_dialect))
        return;

    QString name = stringValue(arguments[u"name"]).value_or("");
    // Names in abstract bases use these placeholders: "%(app_label)s_%(class)s_uniq" becomes
    // "shop_order_uniq" for model "order" of app "shop".
    name.replace("%(class)s", m_model.name).replace("%(app_label)s", m_model.appLabel.toLower());
    // An index on expressions has no field list, so its name alone is recorded, with no columns.
    // Lacking both, it cannot be told apart from others.
    if (arguments.has(u"fields"))
        addIndexOnFields(arguments[u"fields"], isUnique, name);
    else if (!name.isEmpty())
        addIndex({}, isUnique, name);
    else
        isPartlyKnown = true;
}
