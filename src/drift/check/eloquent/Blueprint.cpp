#include "drift/check/eloquent/Blueprint.h"

#include "drift/check/eloquent/ColumnMethods.h"
#include "drift/check/source/Identifiers.h"
#include "model/sql/CanonicalSQL.h"

namespace eloquent {

namespace {

const QStringList indexKinds { "primary", "unique", "index", "fulltext", "spatialindex" };

QString pluralize(const QString &word)
{
    if (word.size() > 1 && word.endsWith('y') && !QStringView(u"aeiou").contains(word[word.size() - 2]))
        return word.chopped(1) + "ies";
    const bool hisses = word.endsWith('s') || word.endsWith('x') || word.endsWith('z') || word.endsWith(u"ch")
        || word.endsWith(u"sh");
    return word + (hisses ? "es" : "s");
}

/// "blog_post" for `\App\BlogPost::class`.
QString modelName(SourceTokens model)
{
    const auto name = startsWith(model, { u"", u"::", u"class" }) ? model[0].text.toString() : stringValue(model);
    if (!name)
        throw Unknowable("the model " + sourceText(model).toString());
    return snakeCased(name->section('\\', -1));
}

/// `event` is "delete" or "update".
QString referentialAction(const CallChain &chain, const QString &event)
{
    if (const MethodCall *call = chain.modifier(QString("on" + event)))
        return stringValue(call->arguments.at(0)).value_or("NO ACTION");
    for (const auto &[start, action] :
         { std::pair { "cascade", "CASCADE" }, { "null", "SET NULL" }, { "restrict", "RESTRICT" } }) {
        if (chain.modifier(QString(start + ("on" + event))))
            return action;
    }
    return "NO ACTION";
}

}

Blueprint::Blueprint(SchemaDraft &schema, const QString &tableName, bool isNewTable, const Evaluator &evaluator)
    : m_schema(schema),
      m_tableName(tableName),
      m_isNewTable(isNewTable),
      m_evaluator(evaluator)
{
}

void Blueprint::apply(const CallChain &chain)
{
    // `removeColumn` only takes back what the same blueprint was about to add.
    static const QStringList withoutEffect { "engine",  "innodb",    "charset", "collation",
                                             "comment", "temporary", "create",  "removecolumn" };
    m_table = m_schema.table(m_tableName);
    if (!m_table || withoutEffect.contains(chain.head().name))
        return;
    if (chain.head().name == u"drop" || chain.head().name == u"dropifexists") {
        m_schema.dropTable(m_tableName);
    } else if (chain.head().name == u"rename") {
        m_schema.renameTable(m_tableName, m_evaluator.name(chain.head().arguments.at(0, u"to")));
    } else if (!applyToIndexes(chain) && !applyToColumns(chain.head()) && !applyShorthand(chain.head())) {
        declareColumnAndKey(chain);
    }
}

void Blueprint::forgetWhatMayChange(const CallChain &chain)
{
    m_table = m_schema.table(m_tableName);
    if (!m_table)
        return;
    const QString &method = chain.head().name;
    if (const auto column = m_evaluator.text(chain.head().arguments.at(0, u"column"));
        column && chain.modifier(u"change")) {
        m_schema.forget(*m_table, { *column });
    } else if (method == u"dropforeign") {
        m_table->foreignKeys.clear();
    } else if (method == u"renameindex" || (method.startsWith(u"drop") && indexKinds.contains(method.sliced(4)))) {
        m_table->indexes.clear();
    } else {
        forgetWhatMayChange(method + (chain.modifier(u"change") ? "change" : ""));
    }
}

void Blueprint::forgetWhatMayChange(QStringView code)
{
    if (TableInfo *table = m_schema.table(m_tableName); table && mayChange(code))
        *table = { .name = table->name, .schema = table->schema };
}

bool Blueprint::mayChange(QStringView code)
{
    static const QStringList changes { "drop", "remove", "rename", "change", "modify", "alter" };
    return std::ranges::any_of(changes,
                               [code](const QString &change) { return code.contains(change, Qt::CaseInsensitive); });
}

bool Blueprint::applyToIndexes(const CallChain &chain)
{
    const auto &[method, arguments, text] = chain.head();
    const SourceTokens first = arguments.at(0, arguments.has(u"index") ? u"index" : u"columns");
    if (indexKinds.contains(method)) {
        const QList<SourceTokens> keys = listItems(first);
        const bool hasExpression
            = std::ranges::any_of(keys, [](SourceTokens key) { return key.size() > 2 && key.back().isGroup('('); });
        if (hasExpression && !arguments.at(1, u"name").empty())
            addIndex(method, {}, arguments.at(1, u"name"));
        else
            addIndex(method, m_evaluator.names(first), arguments.at(1, u"name"));
    } else if (method == u"rawindex") {
        addIndex("index", {}, arguments.at(1, u"name"));
    } else if (method == u"foreign") {
        addForeignKey(m_evaluator.names(first), arguments.at(1, u"name"), chain);
    } else if (method == u"dropforeign") {
        const QStringList names = m_evaluator.names(first);
        if (startsWith(first, { u"[" }))
            dropForeignKey(usualName("foreign", names), names);
        else
            dropForeignKey(names.value(0), {});
    } else if (method.startsWith(u"drop") && indexKinds.contains(method.sliced(4))) {
        dropIndex(method.sliced(4), first);
    } else if (method == u"renameindex") {
        const auto index
            = std::ranges::find(m_table->indexes, m_evaluator.name(arguments.at(0, u"from")), &IndexInfo::name);
        if (index != m_table->indexes.end())
            index->name = m_evaluator.name(arguments.at(1, u"to"));
    } else {
        return false;
    }
    return true;
}

bool Blueprint::applyToColumns(const MethodCall &call)
{
    const auto &[method, arguments, text] = call;
    const auto dropColumn = [this](const QString &name) { m_schema.dropColumn(*m_table, name); };
    if (method == u"dropcolumn") {
        for (const SourceTokens names : arguments.positional + QList { arguments[u"columns"] }) {
            for (const QString &name : m_evaluator.names(names))
                dropColumn(name);
        }
    } else if (method.startsWith(u"dropconstrainedforeignid") || method == u"dropforeignidfor") {
        const QString column = columnName(call);
        dropForeignKey(usualName("foreign", { column }), { column });
        if (method != u"dropforeignidfor")
            dropColumn(column);
    } else if (method.startsWith(u"droptimestamps")) {
        dropColumn("created_at");
        dropColumn("updated_at");
    } else if (method.startsWith(u"dropsoftdeletes")) {
        dropColumn(optionalName(arguments.at(0, u"column"), "deleted_at"));
    } else if (method == u"dropremembertoken") {
        dropColumn("remember_token");
    } else if (method == u"dropmorphs") {
        const QString name = m_evaluator.name(arguments.at(0, u"name"));
        dropColumn(name + "_type");
        dropColumn(name + "_id");
    } else if (method == u"renamecolumn") {
        renameColumn(m_evaluator.name(arguments.at(0, u"from")).remove('`'), m_evaluator.name(arguments.at(1, u"to")));
    } else {
        return false;
    }
    return true;
}

bool Blueprint::applyShorthand(const MethodCall &call)
{
    const auto &[method, arguments, text] = call;
    const QString timeType = method.endsWith(u"tz") ? "timestamp with time zone" : "timestamp";
    if (method.startsWith(u"timestamps") || method.startsWith(u"nullabletimestamps") || method == u"datetimes") {
        upsertColumn({ .name = "created_at", .dataType = timeType });
        upsertColumn({ .name = "updated_at", .dataType = timeType });
    } else if (method.startsWith(u"softdeletes")) {
        upsertColumn({ .name = optionalName(arguments.at(0, u"column"), "deleted_at"), .dataType = timeType });
    } else if (method == u"remembertoken") {
        upsertColumn({ .name = "remember_token", .dataType = "varchar(100)" });
    } else if (method.endsWith(u"morphs")) {
        const QString name = m_evaluator.name(arguments.at(0, u"name"));
        const bool isNullable = method.startsWith(u"nullable");
        const QString number = m_schema.dialect == DatabaseType::mysql ? "bigint unsigned" : "bigint";
        const QString type = method.contains(u"uuid") ? "uuid" : method.contains(u"ulid") ? "char(26)" : number;
        upsertColumn({ .name = name + "_id", .dataType = type, .isNullable = isNullable });
        upsertColumn({ .name = name + "_type", .dataType = "varchar(255)", .isNullable = isNullable });
        addIndex("index", { name + "_type", name + "_id" }, arguments.at(1, u"indexName"));
    } else {
        return false;
    }
    return true;
}

void Blueprint::declareColumnAndKey(const CallChain &chain)
{
    // From `constrained()` on the calls go to the key: a `nullable()` behind it does nothing.
    CallChain column = chain;
    const auto startsKey
        = [](const MethodCall &call) { return call.name == u"constrained" || call.name == u"references"; };
    if (chain.head().name.startsWith(u"foreign"))
        column.calls = chain.calls.first(std::ranges::find_if(chain.calls, startsKey) - chain.calls.begin());
    declareColumn(column);
    if (column.calls.size() < chain.calls.size()) {
        const MethodCall *constrained = chain.modifier(u"constrained");
        addForeignKey({ columnName(chain.head()) },
                      constrained ? constrained->arguments.at(2, u"indexName") : SourceTokens(), chain);
    }
}

void Blueprint::declareColumn(const CallChain &chain)
{
    const MethodCall &head = chain.head();
    if (head.name == u"addcolumn" || head.name.startsWith(u"drop"))
        throw Unknowable("the call " + head.text.toString());
    ColumnDefinition column { .name = columnName(head), .dataType = columnType(chain, m_schema.dialect) };

    const ColumnDefinition *before = chain.modifier(u"change") ? m_table->column(column.name) : nullptr;
    const bool keepsUnmentioned = before && m_schema.isBeforeLaravel11;
    const bool isGenerated = chain.modifier(u"storedas") || chain.modifier(u"virtualas");
    column.isPrimaryKey = declaresOwnKey(chain) || (before && before->isPrimaryKey);
    column.isNullable = !column.isPrimaryKey
        && chain.flag(u"nullable")
               .value_or(keepsUnmentioned ? before->isNullable
                                          : isGenerated && m_schema.dialect != DatabaseType::postgresql);
    if (chain.modifier(u"usecurrent"))
        column.defaultValue = "current_timestamp";
    else if (const MethodCall *call = chain.modifier(u"default"))
        column.defaultValue = columnDefault(call->arguments.at(0, u"value"), m_evaluator);
    else if (keepsUnmentioned)
        column.defaultValue = before->defaultValue;
    if (chain.modifier(u"change") && !keepsUnmentioned
        && (m_schema.mayPredateLaravel11 || m_schema.isBeforeLaravel11)) {
        if (!chain.flag(u"nullable") && (!before || before->isNullable != column.isNullable))
            throw Unknowable("what change() kept before Laravel 11");
        if (!chain.modifier(u"default") && (!before || before->defaultValue != column.defaultValue))
            column.defaultValue = unknownDefault;
    }
    if (head.name == u"enum" || head.name == u"set")
        column.enumValues = stringItems(head.arguments.at(1, u"allowed"));
    upsertColumn(column);

    // Laravel makes only the first of these that a column asks for.
    for (const QString &kind : indexKinds) {
        const MethodCall *call = chain.modifier(kind);
        if (!call)
            continue;
        const SourceTokens name = call->arguments.at(0, u"indexName");
        if (chain.flag(kind) == false) {
            m_table->indexes.removeIf(
                [&](const IndexInfo &index) { return index.name == usualName(kind, { column.name }); });
            continue;
        }
        addIndex(kind, { column.name }, sourceText(name) == u"true" ? SourceTokens() : name);
        m_lastIndexes.insert(m_table->indexes.last().name);
        break;
    }
}

QString Blueprint::columnName(const MethodCall &call) const
{
    static const QHash<QString, QString> usualNames { { "id", "id" },
                                                      { "uuid", "uuid" },
                                                      { "ulid", "ulid" },
                                                      { "ipaddress", "ip_address" },
                                                      { "macaddress", "mac_address" } };
    if (call.name.endsWith(u"foreignidfor"))
        return optionalName(call.arguments.at(1, u"column"), modelName(call.arguments.at(0, u"model")) + "_id");
    const QString name = optionalName(call.arguments.at(0, u"column"), usualNames.value(call.name));
    if (name.isEmpty())
        throw Unknowable("the call " + call.text.toString());
    return name;
}

QString Blueprint::optionalName(SourceTokens argument, const QString &otherwise) const
{
    return argument.empty() || sourceText(argument) == u"null" ? otherwise : m_evaluator.name(argument);
}

void Blueprint::upsertColumn(ColumnDefinition column)
{
    QList<ColumnDefinition> &columns = m_table->columns;
    if (const auto found = std::ranges::find(columns, column.name, &ColumnDefinition::name); found != columns.end()) {
        column.position = found->position;
        *found = column;
    } else {
        column.position = columns.isEmpty() ? 0 : columns.last().position + 1;
        columns.append(column);
    }
}

void Blueprint::renameColumn(const QString &from, const QString &to)
{
    const auto rename = [&](QString &name) { name = name == from ? to : name; };
    for (ColumnDefinition &column : m_table->columns)
        rename(column.name);
    for (IndexInfo &index : m_table->indexes)
        std::ranges::for_each(index.columns, rename);
    for (ForeignKeyInfo &key : m_table->foreignKeys)
        rename(key.sourceColumn);
}

QString Blueprint::usualName(const QString &kind, const QStringList &columns) const
{
    return (m_tableName + '_' + columns.join('_') + '_' + kind).toLower().replace('-', '_').replace('.', '_');
}

void Blueprint::addIndex(const QString &kind, const QStringList &columns, SourceTokens name)
{
    const bool isPrimary = kind == u"primary";
    // PostgreSQL's full-text index is over an expression, and an index without columns is known by its name.
    const bool isExpression = kind == u"fulltext" && m_schema.dialect == DatabaseType::postgresql;
    const IndexInfo index { .name = isPrimary ? m_tableName + "_primary" : optionalName(name, usualName(kind, columns)),
                            .columns = isExpression ? QStringList() : columns,
                            .isUnique = isPrimary || kind == u"unique",
                            .indexType = isPrimary ? "primary" : "btree" };
    m_table->indexes.removeIf([&](const IndexInfo &other) { return other.name == index.name; });
    m_table->indexes.append(index);
    for (ColumnDefinition &column : m_table->columns) {
        if (isPrimary && columns.contains(column.name)) {
            column.isPrimaryKey = true;
            column.isNullable = false;
        }
    }
}

void Blueprint::dropIndex(const QString &kind, SourceTokens nameOrColumns)
{
    if (kind == u"primary") {
        m_table->indexes.removeIf([](const IndexInfo &index) { return index.indexType == u"primary"; });
        for (ColumnDefinition &column : m_table->columns)
            column.isPrimaryKey = false;
        return;
    }
    const QStringList names = m_evaluator.names(nameOrColumns);
    const bool isList = startsWith(nameOrColumns, { u"[" });
    const QString name = isList ? usualName(kind, names) : names.value(0);
    if (m_lastIndexes.contains(name))
        return;
    if (m_table->indexes.removeIf([&](const IndexInfo &index) { return index.name == name; }) == 0 && isList) {
        // In any order: that of morphs() has changed between releases, and the name with it.
        m_table->indexes.removeIf([&](const IndexInfo &index) {
            return std::ranges::is_permutation(index.columns, names) && index.isUnique == (kind == u"unique");
        });
    }
}

void Blueprint::addForeignKey(const QStringList &columns, SourceTokens name, const CallChain &chain)
{
    if (m_schema.dialect == DatabaseType::sqlite && m_schema.isBeforeLaravel11 && !m_isNewTable)
        return;
    const QString keyName = optionalName(name, usualName("foreign", columns));
    const MethodCall *references = chain.modifier(u"references"), *constrained = chain.modifier(u"constrained");
    const QStringList targets = stringItems(references        ? references->arguments.at(0)
                                                : constrained ? constrained->arguments.at(1, u"column")
                                                              : SourceTokens());
    m_table->foreignKeys.removeIf([&](const ForeignKeyInfo &key) { return key.name == keyName; });
    for (int position = 0; position < columns.size(); ++position) {
        m_table->foreignKeys.append({ .name = keyName,
                                      .sourceColumn = columns[position],
                                      .referencedTable = referencedTable(columns[position], chain),
                                      .referencedColumn = targets.value(position, "id"),
                                      .onDelete = referentialAction(chain, "delete"),
                                      .onUpdate = referentialAction(chain, "update"),
                                      .position = position });
    }
}

QString Blueprint::referencedTable(const QString &column, const CallChain &chain) const
{
    for (const QStringView method : { u"on", u"constrained" }) {
        const MethodCall *call = chain.modifier(method);
        const SourceTokens named = call ? call->arguments.at(0, u"table") : SourceTokens();
        if (!named.empty() && sourceText(named) != u"null")
            return m_evaluator.text(named).value_or("").section('.', -1);
    }
    const MethodCall &head = chain.head();
    const QString guess = pluralize(head.name == u"foreignidfor"  ? modelName(head.arguments.at(0, u"model"))
                                        : column.endsWith(u"_id") ? column.chopped(3)
                                                                  : column);
    return m_schema.table(guess) ? guess : QString();
}

void Blueprint::dropForeignKey(const QString &name, const QStringList &columns)
{
    QList<ForeignKeyInfo> &keys = m_table->foreignKeys;
    const bool isNamed = std::ranges::find(keys, name, &ForeignKeyInfo::name) != keys.end();
    IndexInfo leftover { .indexType = "btree" };
    const auto isDropped
        = [&](const ForeignKeyInfo &key) { return isNamed ? key.name == name : columns.contains(key.sourceColumn); };
    for (const ForeignKeyInfo &key : std::as_const(keys)) {
        if (isDropped(key)) {
            leftover.name = key.name;
            leftover.columns << key.sourceColumn;
        }
    }
    keys.removeIf(isDropped);

    // The index that MySQL made for the key outlives it.
    const bool neededNone = std::ranges::any_of(m_table->indexes, [&leftover](const IndexInfo &index) {
        return index.columns.mid(0, leftover.columns.size()) == leftover.columns;
    });
    if (m_schema.dialect == DatabaseType::mysql && !leftover.columns.isEmpty() && !neededNone)
        m_table->indexes.append(leftover);
}

}
