#pragma once

#include <QObject>

class SQLTabViewController;
class TabContentContainer;
class TabKind;
class TabViewController;
class TabsCoordinator;
struct TableInfo;

/// Turns what other parts of the window ask for by notification into tabs. Without a connection nothing opens.
class TabRequests final : public QObject {
    Q_OBJECT
public:
    TabRequests(TabsCoordinator &tabs, TabContentContainer &contents, QObject *parent);

    /// Into the visible SQL tab at its selection, else into a new one. Nothing runs.
    void insertSQL(const QString &sql);

private:
    // Null when there is none, or none can be opened.
    TabViewController *newTab(const TabKind &kind);
    SQLTabViewController *newSQLTab();
    SQLTabViewController *visibleOrNewSQLTab();

    void openSQL(const QString &sql);
    void runSQL(const QString &sql);
    void editTableData(const TableInfo &table);

    TabsCoordinator &m_tabs;
    TabContentContainer &m_contents;
};
