#include "app/AppDelegate.h"

#include "app/window/MainWindowController.h"
#include "connectioneditor/prompts/OpenTransactionQuestion.h"
#include "connectioneditor/prompts/HostKeySheet.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "model/store/AppDatabase.h"
#include "platform/Await.h"
#include "platform/Log.h"
#include "platform/OwnerCheck.h"
#include "ui/Alerts.h"
#include "ui/Commands.h"
#include "ui/OwnerCheckSheet.h"

#include <QApplication>
#include <QPushButton>

using namespace std::chrono_literals;

/// A server that has stopped answering must not keep a program without a window alive.
static constexpr auto longestGoodbye = 5s;

AppDelegate::AppDelegate()
{
    setOwnerPrompt([](const QString &reason) { return OwnerCheckSheet::ask(reason); });
    m_connections.setHooks({ .hostKeyPrompt = askAboutHostKey,
                             .forgetConnection = [this](const QUuid &id) { m_tabs.forgetConnection(id); } });
    const StartupBehavior startup = settings().value(UserSettings::startupBehavior);
    if (startup == StartupBehavior::restore)
        m_tabPersistence.restore();

    m_window = std::make_unique<MainWindowController>(m_connections, m_tabs);
    handleCommand(m_window.get(), Command::quit, [this] { launch(quit()); });
    handleCommand(m_window.get(), Command::about, [this] { showAbout(); });
    showMainWindow();
    if (startup == StartupBehavior::picker)
        QTimer::singleShot(0, m_window.get(), &MainWindowController::showConnectionSwitcher);

    notifications().observe(brindleConnected, this, [this] {
        if (m_window->isHidden())
            showMainWindow();
    });
    // Logging out: it may still be called off after the first, and does not wait for us after the second.
    connect(qApp, &QGuiApplication::commitDataRequest, this, [this] { m_tabPersistence.saveNow(); });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &AppDelegate::shutDown);
    launch(warnIfHistoryIsNotKept());
}

AppDelegate::~AppDelegate() = default;

void AppDelegate::showMainWindow()
{
    if (m_phase == Phase::shuttingDown)
        return;
    m_window->setWindowState(m_window->windowState() & ~Qt::WindowMinimized);
    m_window->show();
    m_window->raise();
    m_window->activateWindow();
}

QCoro::Task<> AppDelegate::quit()
{
    if (m_phase != Phase::running)
        co_return;
    m_phase = Phase::askingToQuit;
    if (co_await awaitFor(this, m_window->confirmQuit())
        && co_await awaitFor(this, confirmLeavingSession(&m_connections, m_window.get())))
        shutDown();
    else if (m_phase == Phase::askingToQuit)
        m_phase = Phase::running;
}

void AppDelegate::shutDown()
{
    if (std::exchange(m_phase, Phase::shuttingDown) == Phase::shuttingDown)
        return;
    emit willShutDown();
    m_window->hide();
    m_tabPersistence.saveNow();
    QTimer::singleShot(longestGoodbye, this, &AppDelegate::didShutDown);
    launch(disconnectAndEnd());
}

QCoro::Task<> AppDelegate::disconnectAndEnd()
{
    try {
        co_await awaitFor(this, m_connections.disconnect());
    } catch (const std::exception &error) {
        logInfo("AppDelegate", "Ending without a disconnect: " + errorMessage(error));
    }
    emit didShutDown();
}

QCoro::Task<> AppDelegate::warnIfHistoryIsNotKept()
{
    if (co_await awaitFor(this, AppDatabase::open().isInMemory())) {
        showAlert(m_window.get(), "History and snippets will not be kept",
                  "The file history.db could not be opened. What you add to them now is gone when Brindle quits.");
    }
}

void AppDelegate::showAbout()
{
    Sheet *sheet = Sheet::alert("cylinder.split.1x2", "Brindle " + QApplication::applicationVersion(),
                                "A client for PostgreSQL, MySQL, MariaDB, SQLite and MongoDB.", m_window.get());
    connect(sheet->addDefaultButton("OK"), &QPushButton::clicked, sheet, &QDialog::accept);
    sheet->open();
}
