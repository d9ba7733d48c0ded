#include "app/window/TabRequests.h"

#include "editor/QueryEditorViewController.h"
#include "model/NotificationNames.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/TabContentContainer.h"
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
    notifications().observe(brindleBrowseCollection, this, [this](const BrowseCollectionRequest &request) {
        m_tabs.openTab(TabKind::collection({ request.database, request.name }), request.isPreview);
    });
}

void TabRequests::insertSQL(const QString &sql)
{
    if (SQLTabViewController *tab = visibleOrNewSQLTab())
        tab->editor().insertText(sql);
}

SQLTabViewController *TabRequests::newSQLTab()
{
    const TabViewController *previous = m_contents.currentChild();
    m_tabs.openTab(TabKind::sql());
    TabViewController *opened = m_contents.currentChild();
    return opened == previous ? nullptr : qobject_cast<SQLTabViewController *>(opened);
}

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
