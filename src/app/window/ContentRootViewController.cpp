#include "app/window/ContentRootViewController.h"

#include "app/Services.h"
#include "app/window/SidePane.h"
#include "app/window/TabRequests.h"
#include "editor/history/HistoryPanelViewController.h"
#include "editor/snippets/SnippetPickerView.h"
#include "model/NotificationNames.h"
#include "tabcontent/frame/TabBarView.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabcontent/frame/TabViewController.h"
#include "tabs/TabRouter.h"
#include "ui/Commands.h"
#include "ui/Layouts.h"
#include "ui/feedback/ToastManager.h"
#include "ui/overlays/KeyablePanel.h"

#include <QBoxLayout>

static constexpr int historyHeight = 220;

ContentRootViewController::ContentRootViewController(Services &services)
    : QSplitter(Qt::Vertical),
      m_connections(services.connections),
      m_tabs(services.tabs),
      m_tabContents(
          new TabContentContainer(m_tabs, [&services](const TabModel &tab) { return services.tabFactory.make(tab); })),
      m_requests(new TabRequests(m_tabs, *m_tabContents, this))
{
    auto *tabArea = new QWidget;
    auto *column = flushColumn(tabArea);
    column->addWidget(new TabBarView(m_tabs));
    column->addWidget(m_tabContents, 1);
    tabArea->setFocusProxy(this);
    addWidget(tabArea);
    setStretchFactor(0, 1);
    setChildrenCollapsible(false);
    m_drawer = new SidePane(this, tabArea, { .smallest = 120, .largest = 1200, .open = 220 });

    connect(&m_tabs, &TabsCoordinator::connectionNeeded, this, [toasts = new ToastManager(m_tabContents)] {
        toasts->dismissAll();
        toasts->show("Choose a connection first", "Every tab belongs to one.", ToastStyle::info);
    });
    connect(&services.connections, &ConnectionManager::sessionLeftBehind, this,
            [toasts = new ToastManager(m_tabContents)] {
                toasts->show("The lost session may go on", "It may still run, or hold locks, until the server notices.",
                             ToastStyle::info);
            });
    offerTabCommands();
    handleCommand(this, Command::toggleHistory, [this] { toggleHistory(); });
    handleCommand(this, Command::snippetPicker, [this] { toggleSnippetPicker(); });
}

void ContentRootViewController::focusInEvent(QFocusEvent *) { focusVisibleTab(); }

void ContentRootViewController::offerTabCommands()
{
    const auto hasTab = [this](qsizetype index) {
        return [this, index] { return m_tabs.activeTabSet() && index < m_tabs.activeTabSet()->tabs.size(); };
    };
    handleCommand(
        this, Command::newSQLTab, [this] { m_tabs.openQueryTab(); },
        [this] { return m_tabs.activeConnectionId().has_value(); });
    handleCommand(this, Command::closeTab, [this] {
        if (m_tabs.activeTab())
            m_tabs.closeActiveTab();
        else
            window()->close();
    });
    handleCommand(this, Command::previousTab, [this] { TabRouter(m_tabs).selectPreviousTab(); }, hasTab(1));
    handleCommand(this, Command::nextTab, [this] { TabRouter(m_tabs).selectNextTab(); }, hasTab(1));
    for (int index = 0; index <= int(Command::tab9) - int(Command::tab1); ++index) {
        handleCommand(
            this, Command(int(Command::tab1) + index), [this, index] { m_tabs.activateTabAtIndex(index); },
            hasTab(index));
    }
    handleCommand(
        this, Command::stopQuery, [this] { m_tabContents->currentChild()->stopExecution(); },
        [this] { return m_tabContents->currentChild() && m_tabContents->currentChild()->isExecuting(); });
}

void ContentRootViewController::focusVisibleTab()
{
    if (QWidget *tab = m_tabContents->currentChild())
        (tab->focusWidget() ? tab->focusWidget() : tab)->setFocus();
}

void ContentRootViewController::toggleHistory()
{
    if (m_history) {
        focusVisibleTab();
        m_history->hide();
        std::exchange(m_history, nullptr)->deleteLater();
        return;
    }
    m_history = new HistoryPanelViewController([&connections = m_connections](const QString &id) {
        return connections.connection(QUuid(id)).value_or(Connection()).name;
    });
    connect(m_history, &HistoryPanelViewController::querySelected, m_requests, &TabRequests::insertSQL);
    notifications().observe(brindleHistoryChanged, m_history, [history = m_history] { history->reload(); });
    const QList<int> before = sizes();
    insertWidget(1, m_history);
    m_history->show();
    setSizes({ before.first() - handleWidth() - historyHeight, historyHeight, before.last() });
}

void ContentRootViewController::toggleSnippetPicker()
{
    if (m_snippetPanel && m_snippetPanel->isVisible())
        return m_snippetPanel->dismiss();
    auto *picker = new SnippetPickerView;
    m_snippetPanel = new KeyablePanel(picker, window());
    connect(picker, &SnippetPickerView::dismissed, m_snippetPanel, &KeyablePanel::dismiss);
    connect(picker, &SnippetPickerView::selected, this, [this](const Snippet &snippet) {
        m_snippetPanel->dismiss();
        m_requests->insertSnippet(snippet);
    });
}
