/*
 * Serves four notifications and two direct calls by picking a SQL tab and handing the text,
 * snippet or table to it. The pickers build on each other: an idle tab is sought among the visible
 * one first, and newSQLTab() is the last resort. Any of them can return null, which the callers
 * take as a reason to do nothing.
 */
#include "app/window/TabRequests.h"

#include "editor/QueryEditorViewController.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/TabsCoordinator.h"

#include <QTimer>

TabRequests::TabRequests(TabsCoordinator &tabs, TabContentContainer &contents, QObject *parent)
    : QObject(parent),
      m_tabs(tabs),
      m_contents(contents)
{
    notifications().observe(brindleRunSQL, this, [this](const RunSQLRequest &request) {
        request.run ? runSQL(request.sql) : openSQL(request.sql);
    });
    notifications().observe(brindleLoadSavedQuery, this,
                            [this](const LoadSavedQueryRequest &request) { openSQL(request.sql); });
    notifications().observe(brindleOpenSnippet, this, [this](const Snippet &snippet) { openSnippet(snippet); });
    notifications().observe(brindleEditTableData, this, [this](const TableInfo &table) { editTableData(table); });
}

void TabRequests::insertSQL(const QString &sql)
{
    if (SQLTabViewController *tab = visibleOrNewSQLTab())
        tab->editor().insertText(sql);
}

void TabRequests::insertSnippet(const Snippet &snippet)
{
    // Checked first, so that neither branch inserts a snippet or opens a tab for another query
    // language.
    if (m_tabs.queryKind() != TabKind::sql())
        return;
    if (const auto *visible = qobject_cast<SQLTabViewController *>(m_contents.currentChild()))
        visible->editor().insertSnippet(snippet);
    else
        openSnippet(snippet);
}

SQLTabViewController *TabRequests::newSQLTab()
{
    // Relies on the new tab being the container's current child once openTab() returns. If a child
    // of another class is in front, the cast gives null.
    m_tabs.openTab(TabKind::sql());
    return qobject_cast<SQLTabViewController *>(m_contents.currentChild());
}

SQLTabViewController *TabRequests::visibleOrNewSQLTab()
{
    auto *visible = qobject_cast<SQLTabViewController *>(m_contents.currentChild());
    return visible ? visible : newSQLTab();
}

/// What runs in a tab keeps its text, and the place for its result.
SQLTabViewController *TabRequests::idleOrNewSQLTab()
{
    SQLTabViewController *tab = visibleOrNewSQLTab();
    return tab && tab->isExecuting() ? newSQLTab() : tab;
}

void TabRequests::openSQL(const QString &sql)
{
    if (SQLTabViewController *tab = newSQLTab())
        tab->editor().setText(sql);
}

// The tab is the timer's context, so the insertion is dropped if the tab is deleted first. The
// snippet is copied, as the reference may not last until the timer fires.
void TabRequests::openSnippet(const Snippet &snippet)
{
    // Once the tab is laid out: what asks for the variables closes when the editor moves.
    if (SQLTabViewController *tab = newSQLTab())
        QTimer::singleShot(0, tab, [tab, snippet] { tab->editor().insertSnippet(snippet); });
}

/// What the user has typed stays in its tab.
void TabRequests::runSQL(const QString &sql)
{
    if (!m_tabs.requireConnection())
        return;
    const auto *visible = qobject_cast<SQLTabViewController *>(m_contents.currentChild());
    // A visible tab with typed text is left alone even when it is idle. One without it is reused
    // unless it is executing.
    if (SQLTabViewController *tab = visible && visible->holdsTypedText() ? newSQLTab() : idleOrNewSQLTab())
        tab->showAndRun(sql);
}

void TabRequests::editTableData(const TableInfo &table)
{
    if (SQLTabViewController *tab = m_tabs.requireConnection() ? idleOrNewSQLTab() : nullptr)
        launch(tab->editTableData(table));
}
