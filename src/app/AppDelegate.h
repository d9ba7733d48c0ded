#pragma once

#include "app/Services.h"
#include "app/ThemeController.h"
#include "tabs/TabPersistenceController.h"

class MainWindowController;

/// The running program: owns what lives as long as it does, and starts and ends it in order. Making it shows the
/// window.
class AppDelegate final : public QObject {
    Q_OBJECT
public:
    /// With the arguments of the command line.
    explicit AppDelegate(const QStringList &arguments = {});
    ~AppDelegate() override;

    /// For this start and for later ones, which the running program is told. Closing the window only hides it.
    void showMainWindow(const QStringList &arguments = {});
    /// Ends the work without asking anybody. Further requests are ignored.
    void shutDown();

signals:
    void willShutDown();
    /// Nothing is left to do but to end the process.
    void didShutDown();

private:
    enum class Phase { running, askingToQuit, shuttingDown };

    void setConnectionHooks();
    void reportFailedSaves();
    /// False when there are some that cannot be read.
    bool restoreTabs();
    QCoro::Task<> quit();
    void endWork();
    QList<Question> quitQuestions();
    QCoro::Task<bool> agreeToLeave();
    QCoro::Task<bool> saveTabsOrAsk(StillSo isStillSo);
    /// When the next start would drop queries that nobody has run.
    QList<Question> questionsOfStartingAfresh();
    QCoro::Task<> warnIfHistoryIsNotKept();
    void showAbout();

    ThemeController m_theme;
    Services m_services;
    TabPersistenceController m_tabPersistence { m_services.tabs };
    std::unique_ptr<MainWindowController> m_window;
    Phase m_phase = Phase::running;
    /// Of the open connection, once the user has agreed to quit.
    ConnectionManager::Leave m_leave;
    /// By their titles.
    QSet<QString> m_reportedFailures;
};
