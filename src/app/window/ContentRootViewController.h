#pragma once

#include <QPointer>
#include <QSplitter>

class ConnectionManager;
class HistoryPanelViewController;
class KeyablePanel;
class SidePane;
class TabContentContainer;
class TabRequests;
class TabsCoordinator;
struct Services;

/// All that lies beside the sidebar: the tab bar, the visible tab, and on request the history and the drawer below and
/// the snippet picker above them. It answers the commands that concern these.
class ContentRootViewController final : public QSplitter {
    Q_OBJECT
public:
    explicit ContentRootViewController(Services &services);

    TabContentContainer &tabContents() const { return *m_tabContents; }
    SidePane &drawer() const { return *m_drawer; }

protected:
    void focusInEvent(QFocusEvent *event) override;

private:
    void offerTabCommands();
    void focusVisibleTab();
    void toggleHistory();
    void toggleSnippetPicker();

    const ConnectionManager &m_connections;
    TabsCoordinator &m_tabs;
    TabContentContainer *m_tabContents;
    TabRequests *m_requests;
    SidePane *m_drawer;
    // Null while closed.
    HistoryPanelViewController *m_history = nullptr;
    QPointer<KeyablePanel> m_snippetPanel;
};
