#pragma once

#include <QPointer>
#include <QSplitter>

class ConnectionManager;
class HistoryPanelViewController;
class KeyablePanel;
class TabContentContainer;
class TabRequests;
class TabsCoordinator;

/// All that lies beside the sidebar: the tab bar, the visible tab, and on request the history below and the snippet
/// picker above them. It answers the commands that concern these.
class ContentRootViewController final : public QSplitter {
    Q_OBJECT
public:
    ContentRootViewController(ConnectionManager &connections, TabsCoordinator &tabs);

    TabContentContainer &tabContents() const { return *m_tabContents; }

protected:
    void focusInEvent(QFocusEvent *event) override;

private:
    void offerTabCommands();
    void focusVisibleTab();
    void toggleHistory();
    void toggleSnippetPicker();

    TabsCoordinator &m_tabs;
    TabContentContainer *m_tabContents;
    TabRequests *m_requests;
    // Null while closed.
    HistoryPanelViewController *m_history = nullptr;
    QPointer<KeyablePanel> m_snippetPanel;
};
