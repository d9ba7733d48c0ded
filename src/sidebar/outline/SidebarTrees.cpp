/*
 * Turns schemas, saved queries and the items of features into the trees of nodes that the sidebar
 * shows. Schema folders, and the tables in them, receive functions that make their rows when these
 * are first asked for, so a large schema costs little until it is opened or searched. Such
 * functions run after the builders have returned, so they hold copies or shared records instead of
 * references. The texts of the rows matter beyond display: the outline finds rows again by them,
 * and the row delegate splits some at the separators.
 */
#include "sidebar/outline/SidebarTrees.h"

#include <QStringBuilder>
#include <map>

namespace {

using Kind = SidebarNode::Kind;
using List = SidebarNode::List;

/// Adds "Title (count)" with one row for each record, unless there are none.
template <typename Record, typename MakeRow>
void addFolder(List &folders, Kind kind, QStringView title, const QList<Record> &records, MakeRow makeRow)
{
    // This also keeps the rule that a node's maker of children yields at least one.
    if (records.isEmpty())
        return;
    // Captured by value, since the caller's list may be gone when the folder is opened. Copying a
    // QList shares its storage until one side changes.
    const auto makeRows = [records, makeRow] {
        List rows;
        rows.reserve(size_t(records.size()));
        for (const Record &record : records)
            rows.push_back(makeRow(record));
        return rows;
    };
    // Gives "Tables (12)", for example. The outline cuts the name at " (" to recognize a folder
    // whose count has changed, so this form must stay.
    const QString name = title % u" (" % QString::number(records.size()) % u')';
    folders.push_back(std::make_shared<SidebarNode>(kind, name, makeRows));
}

// A nullable column reads "email — text?", a primary key "id — integer PK". The delegate draws all
// that follows the separator as the type.
auto makeColumn(const ColumnDefinition &column)
{
    return std::make_shared<SidebarNode>(column.isPrimaryKey ? Kind::primaryKeyColumn : Kind::column,
                                         column.name % columnTypeSeparator % column.dataType
                                             % QStringView(column.isNullable ? u"?" : u"")
                                             % QStringView(column.isPrimaryKey ? u" PK" : u""));
}

auto makeIndex(const IndexInfo &index)
{
    return std::make_shared<SidebarNode>(Kind::index, index.isUnique ? QString(index.name + " UNIQUE") : index.name);
}

// Reads "user_id → users.id". The delegate finds the parts again by the arrow and the last dot.
auto makeForeignKey(const ForeignKeyInfo &key, const QString &ownSchema)
{
    return std::make_shared<SidebarNode>(Kind::foreignKey,
                                         key.sourceColumn % foreignKeyArrow % key.shownTarget(ownSchema) % u'.'
                                             % key.referencedColumn);
}

List makeTableChildren(const TableInfo &table)
{
    List folders;
    addFolder(folders, Kind::columnsFolder, u"Columns", table.columns, makeColumn);
    addFolder(folders, Kind::indexesFolder, u"Indexes", table.indexes, makeIndex);
    // The schema goes along by value, because these rows are made later still, when the folder
    // inside the table is opened.
    addFolder(folders, Kind::foreignKeysFolder, u"Foreign Keys", table.foreignKeys,
              [schema = table.schema](const ForeignKeyInfo &key) { return makeForeignKey(key, schema); });
    return folders;
}

auto makeTable(Kind kind, const TableInfo &record, DatabaseType type)
{
    // One copy serves both the node's record and its maker of children. Foreign keys removed from
    // it for MongoDB are thus also absent for whoever opens the table.
    const auto table = std::make_shared<TableInfo>(record);
    if (type == DatabaseType::mongodb)
        table->foreignKeys.clear();
    // Stays empty for a table with nothing to list, so that the node reports no children.
    SidebarNode::ChildMaker makeChildren;
    if (!table->columns.isEmpty() || !table->indexes.isEmpty() || !table->foreignKeys.isEmpty())
        makeChildren = [table] { return makeTableChildren(*table); };
    return std::make_shared<SidebarNode>(kind, table->name, makeChildren, table);
}

auto makeRoutine(const RoutineRef &routine)
{
    // The arguments tell routines of the same name apart, as in "total(integer)". Without
    // arguments the name stands alone, with no parentheses.
    return std::make_shared<SidebarNode>(
        routine.kind == RoutineRef::Kind::function ? Kind::function : Kind::procedure,
        routine.arguments.isEmpty() ? routine.name : QString(routine.name + '(' + routine.arguments + ')'), List {},
        std::make_shared<RoutineRef>(routine));
}

List makeSchemaChildren(const SchemaEntry &schema, DatabaseType type)
{
    List folders;
    addFolder(folders, Kind::tablesFolder, type == DatabaseType::mongodb ? u"Collections" : u"Tables", schema.tables,
              [type](const TableInfo &table) { return makeTable(Kind::table, table, type); });
    addFolder(folders, Kind::viewsFolder, u"Views", schema.views,
              [type](const TableInfo &view) { return makeTable(Kind::view, view, type); });
    addFolder(folders, Kind::functionFolder, u"Functions", schema.functions, [](const FunctionInfo &function) {
        return makeRoutine({ RoutineRef::Kind::function, function.name, function.schema, function.arguments });
    });
    addFolder(folders, Kind::procedureFolder, u"Procedures", schema.procedures, [](const ProcedureInfo &procedure) {
        return makeRoutine({ RoutineRef::Kind::procedure, procedure.name, procedure.schema, procedure.arguments });
    });
    return folders;
}

}

List makeSchemaTree(const QList<SchemaEntry> &schemas, DatabaseType type)
{
    const auto needsSchema
        = [&] { return std::ranges::any_of(schemas.first().tables + schemas.first().views, &TableInfo::needsSchema); };
    // The size is tested first, because needsSchema reads the first schema, which an empty list
    // lacks. A single table or view that needs its schema is enough to keep the schema's own row.
    if (schemas.size() == 1 && type != DatabaseType::mongodb && !needsSchema())
        return makeSchemaChildren(schemas.first(), type);
    List nodes;
    for (const SchemaEntry &schema : schemas)
        nodes.push_back(std::make_shared<SidebarNode>(Kind::schema, schema.name, makeSchemaChildren(schema, type)));
    return nodes;
}

List makeSavedQueryTree(const QList<SavedQuery> &queries)
{
    // The map sorts the folders by title, while queries keep their given order within a group. A
    // path such as "a/b" becomes one folder of that title, not two nested ones.
    std::map<QString, List> folders;
    List loose;
    for (const SavedQuery &query : queries) {
        const QString folder = query.folderPath.value_or("");
        List &group = folder.isEmpty() ? loose : folders[folder];
        group.push_back(std::make_shared<SidebarNode>(Kind::savedQuery, query.name));
    }
    List nodes;
    for (const auto &[title, children] : folders)
        nodes.push_back(std::make_shared<SidebarNode>(Kind::savedQueryFolder, title, children));
    nodes.insert(nodes.end(), loose.begin(), loose.end());
    return nodes;
}

List makeItemTree(const std::vector<SidebarItem> &items)
{
    List nodes;
    for (const SidebarItem &item : items) {
        // The node keeps its own copy of the item, so the tree does not depend on the caller's
        // vector. Children are built at once, to the full depth.
        nodes.push_back(std::make_shared<SidebarNode>(Kind::item, item.title, makeItemTree(item.children),
                                                      std::make_shared<SidebarItem>(item)));
    }
    return nodes;
}
