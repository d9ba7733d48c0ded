#pragma once

#include <QObject>

class SQLTabViewController;
class TabContentContainer;
class TabsCoordinator;
struct Snippet;
struct TableInfo;

/// Turns what other parts of the window ask for by notification into SQL tabs. Without a connection nothing opens.
class TabRequests final : public QObject {
    Q_OBJECT
public:
    TabRequests(TabsCoordinator &tabs, TabContentContainer &contents, QObject *parent);

    /// Into the visible SQL tab at its selection, else into a new one. Nothing runs.
    void insertSQL(const QString &sql);
    /// Likewise, after asking for its variables. On MongoDB, where no SQL can run, nothing happens.
    void insertSnippet(const Snippet &snippet);

private:
    // Null when there is none, or none can be opened.
    SQLTabViewController *newSQLTab();
    SQLTabViewController *visibleOrNewSQLTab();
    SQLTabViewController *idleOrNewSQLTab();

    void openSQL(const QString &sql);
    void openSnippet(const Snippet &snippet);
    void runSQL(const QString &sql);
    void editTableData(const TableInfo &table);

    TabsCoordinator &m_tabs;
    TabContentContainer &m_contents;
};
