#pragma once

#include "tabcontent/frame/TabViewController.h"
#include "ui/look/BNThemedView.h"

#include <QMap>
#include <QSet>
#include <functional>

class EmptyStateView;
class SwitchGuard;

/// Shows the content of the active tab and keeps that of the others alive behind it. While it lives, the coordinator
/// lets no tab go without that tab's questions.
class TabContentContainer final : public BNThemedView {
    Q_OBJECT
public:
    /// Never returns null, and changes no tabs. The container owns what it returns.
    using Factory = std::function<TabViewController *(const TabModel &)>;

    /// The coordinator outlives the container.
    TabContentContainer(TabsCoordinator &tabs, Factory factory, QWidget *parent = nullptr);
    ~TabContentContainer() override;

    /// Null while there is no active tab. It is up to date as soon as the coordinator has made its change.
    TabViewController *currentChild() const { return m_currentChild; }
    /// Whether the visible tab may get keys and commands: not before the user has seen that it is another connection's.
    bool isInUse() const;

    /// Asks about every tab with uncommitted work, those of other connections too; false at the first no.
    QCoro::Task<bool> confirmQuit();
    /// For a quit that was called off, here or elsewhere.
    void forgetAnswers();
    /// Tells every content that the program ends.
    void prepareToQuit();

signals:
    /// Whether the visible tab executes; also sent when another tab becomes the visible one.
    void executingChanged(bool isExecuting);

private:
    void refresh();
    TabViewController *controllerFor(const TabModel &tab);
    void setCurrentChild(TabViewController *controller);
    void focusCurrentChild();
    bool isOpen(const TabViewController &controller) const;
    bool isStillNeeded(const TabViewController &controller) const;
    void drop(TabViewController *controller);
    void reportExecuting();
    QCoro::Task<bool> confirmClose(QUuid tabId);
    using WarningsOf = QList<TabViewController::CloseWarning> (*)(const TabViewController &);
    /// One after the other. A question about work that has ended meanwhile goes away.
    QCoro::Task<bool> askAbout(QUuid tabId, WarningsOf warningsOf);

    TabsCoordinator &m_tabs;
    Factory m_factory;
    EmptyStateView *m_emptyState;
    SwitchGuard *m_switchGuard;
    QMap<QUuid, TabViewController *> m_cache;
    TabViewController *m_currentChild = nullptr;
    QSet<QUuid> m_tabsInQuestion;
};
