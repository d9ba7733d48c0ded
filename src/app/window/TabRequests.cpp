#include "app/window/TabRequests.h"

#include "editor/QueryEditorViewController.h"
#include "model/NotificationNames.h"
#include "platform/Await.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabcontent/mongo/MongoQueryTabViewController.h"
#include "tabs/TabsCoordinator.h"

TabRequests::TabRequests(TabsCoordinator &tabs, TabContentContainer &contents, QObject *parent)
    : QObject(parent),
      m_tabs(tabs),
      m_contents(contents)
{
    notifications().observe(brindleConnected, this,
                            [this](const ConnectedInfo &info) { m_tabs.activateConnection(info.connection.id); });
    notifications().observe(brindleRunSQL, this, [this](const RunSQLRequest &request) {
        request.run ? runSQL(request.sql) : openSQL(request.sql);
    });
    notifications().observe(brindleLoadSavedQuery, this,
                            [this](const LoadSavedQueryRequest &request) { openSQL(request.sql); });
    notifications().observe(brindleBrowseTable, this, [this](const BrowseTableRequest &request) {
        m_tabs.openTab(TabKind::table({ request.table.schema, request.table.name }), request.isPreview, request.filter);
    });
    notifications().observe(brindleEditTableData, this, [this](const TableInfo &table) { editTableData(table); });
    notifications().observe(brindleBrowseCollection, this, [this](const BrowseCollectionRequest &request) {
        m_tabs.openTab(TabKind::collection({ request.database, request.name }), request.isPreview);
    });
    notifications().observe(brindleOpenMongoQuery, this, [this](const MongoQueryRequest &request) {
        if (auto *tab = qobject_cast<MongoQueryTabViewController *>(newTab(TabKind::mongoQuery())))
            tab->loadQuery(request.text, request.database);
    });
}

void TabRequests::insertSQL(const QString &sql)
{
    if (SQLTabViewController *tab = visibleOrNewSQLTab())
        tab->editor().insertText(sql);
}

TabViewController *TabRequests::newTab(const TabKind &kind)
{
    const TabViewController *previous = m_contents.currentChild();
    m_tabs.openTab(kind);
    TabViewController *opened = m_contents.currentChild();
    return opened == previous ? nullptr : opened;
}

SQLTabViewController *TabRequests::newSQLTab() { return qobject_cast<SQLTabViewController *>(newTab(TabKind::sql())); }

SQLTabViewController *TabRequests::visibleOrNewSQLTab()
{
    auto *visible = qobject_cast<SQLTabViewController *>(m_contents.currentChild());
    return visible ? visible : newSQLTab();
}

void TabRequests::openSQL(const QString &sql)
{
    if (SQLTabViewController *tab = newSQLTab())
        tab->editor().setText(sql);
}

void TabRequests::runSQL(const QString &sql)
{
    if (SQLTabViewController *tab = visibleOrNewSQLTab()) {
        tab->editor().setText(sql);
        tab->run(sql);
    }
}

void TabRequests::editTableData(const TableInfo &table)
{
    SQLTabViewController *tab = visibleOrNewSQLTab();
    if (tab && tab->isExecuting())
        tab = newSQLTab();
    if (tab)
        launch(tab->editTableData(table));
}
