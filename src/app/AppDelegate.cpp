#include "app/AppDelegate.h"

#include "app/features/Features.h"
#include "connectioneditor/prompts/HostKeySheet.h"
#include "connectioneditor/prompts/LeavingQuestion.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "model/engine/SessionWork.h"
#include "model/store/AppDatabase.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/Cause.h"
#include "platform/Keychain.h"
#include "platform/OwnerCheck.h"
#include "platform/SettingsFailure.h"
#include "platform/text/CountText.h"
#include "sidebar/SidebarContainerViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/UnrunQueries.h"
#include "ui/Commands.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/OwnerCheckSheet.h"

#include <QApplication>
#include <QWindow>

using namespace std::chrono_literals;

static const char *const notQuit = "Brindle did not quit";

static QList<Question> questionsOfOpenForms()
{
    if (!Sheet::isAnyFormOpen())
        return {};
    return { { "Quit while a dialog is open?", "What you have entered or begun in it is given up.", "Quit" } };
}

AppDelegate::AppDelegate(const QStringList &arguments) : m_window(std::make_unique<MainWindowController>(m_services))
{
    // The first change moves either file aside.
    const bool areSettingsMissing = settings().isFileUnreadable();
    const bool areConnectionsMissing = m_services.connections.isFileUnreadable();
    setOwnerPrompt([](const QString &reason, const Asker &asker) { return OwnerCheckSheet::ask(reason, {}, asker); });
    setUnlockPrompt(askToUnlockKeyRing);
    setConnectionHooks();
    handleCommand(m_window.get(), Command::quit, [this] { launch(quit()); });
    handleCommand(m_window.get(), Command::about, [this] { showAbout(); });
    m_services.quitSteps.addQuestions(questionsOfOpenForms);
    m_services.quitSteps.add(QuitSteps::Stage::endWork, "Giving up a connect",
                             [this] { m_services.connections.stopConnecting(); });
    m_services.quitSteps.add(QuitSteps::Stage::disconnect, "Disconnecting", 5s, [this]() -> QCoro::Task<> {
        if (!m_services.connections.isConnecting())
            co_await m_services.connections.disconnect();
    });
    connect(&m_services.quitSteps, &QuitSteps::finished, this, &AppDelegate::didShutDown, Qt::QueuedConnection);
    addFeatures(m_services, *m_window);

    const StartupBehavior startup = settings().value(UserSettings::startupBehavior);
    const bool areTabsMissing = startup == StartupBehavior::restore && !restoreTabs();
    showMainWindow(arguments);
    if (startup == StartupBehavior::picker) {
        // Qt misses an activation while a popover is open, and the window would then show no caret and no focus.
        connect(m_window->windowHandle(), &QWindow::activeChanged, &m_window->sidebar(),
                &SidebarContainerViewController::showConnectionSwitcher, Qt::SingleShotConnection);
    }

    const Cause start = Cause::current();
    const Cause::Resumption unasked(start); // whoever types meanwhile answers none of these
    if (areSettingsMissing) {
        showAlert(m_window.get(), "Some settings of last time are missing",
                  "The file settings.ini is damaged. Brindle keeps it, as settings.ini.unreadable.");
    }
    if (areConnectionsMissing) {
        showAlert(m_window.get(), "Some connections of last time are missing",
                  "The file connections.json could not be read as a whole. Brindle keeps it, as "
                  "connections.json.unreadable.");
    }
    if (areTabsMissing) {
        showAlert(
            m_window.get(), "The last changes of your tabs are missing",
            "The file tabs.json could not be read. Brindle keeps it, as tabs.json.unreadable, and shows the tabs of "
            "its backup where there is one.");
    }

    notifications().observe(brindleConnected, this, [this] {
        if (m_window->isHidden() && m_phase != Phase::shuttingDown)
            m_window->bringIntoSight();
    });
    reportFailedSaves();
    // Logging out: it may still be called off after the first, and does not wait for us after the second.
    connect(qApp, &QGuiApplication::commitDataRequest, this, [this] { m_tabPersistence.saveNow(); });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &AppDelegate::shutDown);
    notifications().observe(brindleHistoryReplaced, this, [this] { launch(warnIfHistoryIsNotKept()); });
    AppDatabase::open();
}

AppDelegate::~AppDelegate() = default;

void AppDelegate::setConnectionHooks()
{
    m_services.connections.setHostKeyPrompt(askAboutHostKey);
    ConnectionManager::Hooks &hooks = m_services.connections.hooks();
    hooks.forgetConnection = [this](const QUuid &id) { m_services.tabs.forgetConnection(id); };
    hooks.confirmLeaving = [this](const Asker &asker, const QString &undone) {
        if (!asker && !QApplication::activeWindow())
            showMainWindow();
        return askBeforeLeaving(&m_services.connections, &m_window->tabContents(), asker, undone);
    };
}

/// Each only once: a full disk would else interrupt every step.
void AppDelegate::reportFailedSaves()
{
    const auto report = [this](QWidget *window, const QString &title, const QString &reason) {
        if (m_phase == Phase::running)
            showUnaskedAlert(window, title, reason + "\n\nBrindle tries again at each change.");
    };
    connect(&m_tabPersistence, &TabPersistenceController::saveFailed, this,
            [this, report](const QString &reason) { report(m_window.get(), "The tabs cannot be saved", reason); });
    const auto reportOnce = [this, report](const NotificationName<QString> &name, const QString &title) {
        notifications().observe(name, this, [this, report, title](const QString &reason) {
            if (m_reportedFailures.contains(title))
                return;
            m_reportedFailures.insert(title);
            // Later, because a setting may be written by a window or a panel that is closing.
            QTimer::singleShot(0, this, [report, title, reason] { report(frontWindow(), title, reason); });
        });
    };
    reportOnce(brindleSettingsSaveFailed, "The settings cannot be saved");
    reportOnce(brindleHistorySaveFailed, "The history cannot be saved");
}

bool AppDelegate::restoreTabs()
{
    const bool areReadable = m_tabPersistence.restore();
    if (const auto connectionId = m_services.tabs.activeConnectionId())
        m_window->sidebar().offerToReconnect(*connectionId);
    return areReadable;
}

void AppDelegate::showMainWindow(const QStringList &arguments)
{
    if (m_phase == Phase::shuttingDown)
        return;
    // What `brin` gives. An agent may have called it, and the user goes on typing in another program.
    arguments.contains("--leave-keyboard") ? m_window->bringIntoSight() : m_window->bringForward();
}

QCoro::Task<> AppDelegate::quit()
{
    if (m_phase == Phase::askingToQuit)
        Sheet::showWaiting();
    if (m_phase != Phase::running)
        co_return;
    m_phase = Phase::askingToQuit;
    const auto questions = [this] { return quitQuestions(); };
    if (co_await awaitFor(this, agreeToAll(&m_window->tabContents(), alwaysSo, questions, notQuit))) {
        endWork();
    } else if (m_phase == Phase::askingToQuit) {
        m_phase = Phase::running;
        m_leave.reset();
        m_window->tabContents().forgetAnswers();
    }
}

QList<Question> AppDelegate::quitQuestions()
{
    QList<Question> questions = m_services.quitSteps.questions() + m_window->tabContents().quitQuestions();
    questions << Question { .title = "Quit without saving the tabs?",
                            .ask = std::bind_front(&AppDelegate::saveTabsOrAsk, this) };
    questions << questionsOfStartingAfresh();
    // Last, since a yes ends what runs.
    if (const auto &engine = m_services.connections.activeEngine()) {
        questions << Question { .title = "Leave the session?",
                                .state = engine->work().usersBeginCount(),
                                .ask = [this](StillSo) { return agreeToLeave(); } };
    }
    return questions;
}

QCoro::Task<bool> AppDelegate::agreeToLeave()
{
    m_leave = co_await awaitFor(this, m_services.connections.confirmLeaving(notQuit));
    co_return m_leave != nullptr;
}

QCoro::Task<bool> AppDelegate::saveTabsOrAsk(StillSo isStillSo)
{
    const std::optional<QString> failure = m_tabPersistence.saveNow();
    if (!failure)
        co_return true;
    const QString explanation
        = *failure + "\n\nWhat you have typed since they were last saved is lost if you quit now.";
    co_return co_await asTask(
        confirmDestructive(m_window.get(), "Quit without saving the tabs?", explanation, "Quit", isStillSo));
}

QList<Question> AppDelegate::questionsOfStartingAfresh()
{
    if (settings().value(UserSettings::startupBehavior) == StartupBehavior::restore)
        return {};
    m_services.tabs.collectPayloads();
    const QMultiMap<QUuid, QString> texts = unrunQueries(m_services.tabs.registry());
    if (texts.isEmpty())
        return {};
    QStringList names;
    for (const QUuid &owner : texts.uniqueKeys()) {
        if (const auto connection = m_services.connections.connection(owner))
            names.append("“" + connection->name + "”");
    }
    return { { "Discard the text of " + counted(texts.size(), "tab") + "?",
               "It is not what last ran there, and the next start is without tabs, as the settings say.\nConnection: "
                   + names.join(", "),
               "Discard", texts.values() } };
}

void AppDelegate::shutDown()
{
    m_window->tabContents().forgetAnswers(); // other questions may still be open
    endWork();
}

void AppDelegate::endWork()
{
    if (std::exchange(m_phase, Phase::shuttingDown) == Phase::shuttingDown)
        return;
    emit willShutDown();
    m_window->hide();
    m_window->tabContents().prepareToQuit();
    m_tabPersistence.saveNow();
    m_services.quitSteps.run();
}

QCoro::Task<> AppDelegate::warnIfHistoryIsNotKept()
{
    switch (co_await awaitFor(this, AppDatabase::open().state())) {
    case AppDatabase::State::sound: break;
    case AppDatabase::State::begunAnew:
        showUnaskedAlert(m_window.get(), "The history and snippets of last time are missing",
                         "The file history.db is damaged. Brindle keeps it, as history.db.unreadable.");
        break;
    case AppDatabase::State::inMemory:
        showUnaskedAlert(
            m_window.get(), "History and snippets will not be kept",
            "The file history.db could not be opened. What you add to them now is gone when Brindle quits.");
        break;
    }
}

void AppDelegate::showAbout()
{
    Sheet *sheet = Sheet::notice("cylinder.split.1x2", "Brindle " + QApplication::applicationVersion(),
                                 "A client for PostgreSQL, MySQL, MariaDB, SQLite and MongoDB.", m_window.get());
    sheet->open();
}
