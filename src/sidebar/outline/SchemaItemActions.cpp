#include "sidebar/outline/SchemaItemActions.h"

#include "connections/ConnectionManager.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "model/NotificationNames.h"
#include "model/editing/SQLMutationBuilder.h"
#include "model/sql/SQLNames.h"
#include "platform/waiting/Await.h"
#include "platform/Log.h"
#include "ui/MenuItems.h"

#include <QMenu>
#include <QRegularExpression>

static QString withoutLineBreaks(QString text) { return text.replace(QRegularExpression(R"(\R)"), " "); }

SchemaItemActions::SchemaItemActions(ConnectionManager &manager, QObject *parent) : QObject(parent), m_manager(manager)
{
}

DatabaseType SchemaItemActions::databaseType() const
{
    return m_manager.activeEngine() ? m_manager.activeEngine()->databaseType() : DatabaseType::postgresql;
}

void SchemaItemActions::preview(const SidebarNode &node) const
{
    if (node.table())
        browse(*node.table(), true);
}

void SchemaItemActions::open(const SidebarNode &node)
{
    if (node.table())
        browse(*node.table(), false);
    else if (node.routine())
        launch(openRoutineSource(*node.routine()));
}

void SchemaItemActions::browse(const TableInfo &table, bool isPreview) const
{
    // The connection decides, not the record: MongoDB's views are read like its collections.
    if (databaseType() == DatabaseType::mongodb)
        notifications().post(brindleBrowseCollection, { table.schema, table.name, isPreview });
    else
        notifications().post(brindleBrowseTable, { .table = table, .isPreview = isPreview });
}

void SchemaItemActions::fillMenu(QMenu &menu, const SidebarNode &node)
{
    if (const TableInfo *table = node.table()) {
        if (databaseType() == DatabaseType::mongodb)
            addCollectionItems(menu, *table);
        else
            addTableItems(menu, *table);
        menu.addSeparator();
        addCopyItem(menu, "doc.on.clipboard", "Copy Name", table->name);
        const QString name = typedName(table->schema, databaseType()) + '.' + typedName(table->name, databaseType());
        addCopyItem(menu, "doc.on.clipboard.fill", "Copy " + name, name);
    } else if (const RoutineRef *routine = node.routine()) {
        addMenuItem(menu, "doc.text", "View Source",
                    [this, routine = *routine] { launch(openRoutineSource(routine)); });
        menu.addSeparator();
        addCopyItem(menu, "doc.on.clipboard", "Copy Name", routine->name);
    }
}

void SchemaItemActions::addTableItems(QMenu &menu, const TableInfo &table)
{
    const auto selectFrom = [](const QString &name) -> QString { return "SELECT * FROM " + name + " LIMIT 100"; };
    const QString sql = selectFrom(SQLMutationBuilder(databaseType()).qualifiedTableName(table.schema, table.name));
    addMenuItem(menu, "tablecells", "Browse Table", [this, table] { browse(table, false); });
    addMenuItem(menu, "square.and.pencil", "Edit Data", [table] { notifications().post(brindleEditTableData, table); });
    addMenuItem(menu, "play.fill", selectFrom(table.shownName()),
                [sql] { notifications().post(brindleRunSQL, { sql }); });
}

void SchemaItemActions::addCollectionItems(QMenu &menu, const TableInfo &collection)
{
    const MongoQueryRequest find { MongoShellParser::collectionExpression(collection.name) + ".find({}).limit(100)",
                                   collection.schema };
    addMenuItem(menu, "tray.full", "Browse Collection", [this, collection] { browse(collection, false); });
    addMenuItem(menu, "play.fill", find.text, [find] { notifications().post(brindleOpenMongoQuery, find); });
}

QCoro::Task<> SchemaItemActions::openRoutineSource(RoutineRef routine)
{
    const auto engine = m_manager.activeEngineAs<SQLDatabaseEngine>();
    if (!engine)
        co_return;
    QString source;
    try {
        source = co_await awaitFor(this, engine->fetchRoutineSource(routine));
    } catch (const Error &error) {
        logError("Sidebar", "Could not load a routine's source: " + error.message());
        source = "-- Could not load source for " + withoutLineBreaks(routine.name);
    }
    // After a switch the text would land among the tabs of another database.
    if (m_manager.activeEngine() == engine)
        notifications().post(brindleRunSQL, { .sql = source, .run = false });
}
