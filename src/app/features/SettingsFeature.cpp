#include "app/features/Features.h"
#include "app/window/SidePane.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "settings/EditorSettingsView.h"
#include "settings/GeneralSettingsView.h"
#include "settings/SettingsWindow.h"
#include "settings/Updater.h"
#include "settings/ai/AISettingsView.h"
#include "settings/integrations/IntegrationsSettingsView.h"
#include "ui/Commands.h"
#include "ui/overlays/Popover.h"
#include "wire/CLIToolLink.h"
#include "wire/MCPInstaller.h"

#include <QApplication>
#include <QDir>

namespace {

/// The one settings window.
class SettingsPresenter final : public QObject {
public:
    SettingsPresenter(const QList<SettingsPane> &panes, QWidget *owner) : QObject(owner), m_panes(panes), m_owner(owner)
    {
    }

    /// By default the one on which it was left.
    void show(const QString &pane = {}, const QString &control = {})
    {
        if (!m_window || m_window->isHidden()) {
            m_window = new SettingsWindow(m_panes, m_owner);
            connect(m_window, &SettingsWindow::paneChosen, this, [this](int index) { m_lastPane = index; });
        }
        const auto named = std::ranges::find(m_panes, pane, &SettingsPane::title);
        m_window->showPane(named == m_panes.end() ? m_lastPane.value_or(0) : int(named - m_panes.begin()));
        m_window->setWindowState(m_window->windowState() & ~Qt::WindowMinimized);
        m_window->show();
        m_window->raise();
        m_window->activateWindow();
        if (!control.isEmpty())
            m_window->showControl(control);
    }

    /// Finishes the edit that is under way, which may be that of an API key.
    QCoro::Task<> closeAndFinishSaving()
    {
        if (m_window)
            m_window->close();
        if (m_lastPane)
            co_await asTask(hasKeyRing()); // the key ring answers in order
    }

private:
    const QList<SettingsPane> &m_panes;
    QWidget *m_owner;
    QPointer<SettingsWindow> m_window;
    /// Absent until the window has been open.
    std::optional<int> m_lastPane;
};

QWidget *makeIntegrationsPane()
{
    const QString programFolder = QCoreApplication::applicationDirPath();
    return new IntegrationsSettingsView({ QDir::homePath(), programFolder }, { QDir::homePath(), programFolder });
}

}

void addSettings(Services &services, MainWindowController &window)
{
    const QString aiPane = "AI";
    services.settingsPanes = {
        { "General", "gearshape", [] { return new GeneralSettingsView; } },
        { "Editor", "square.and.pencil", [] { return new EditorSettingsView; } },
        { aiPane, "sparkles", [] { return new AISettingsView(AIService::shared()); } },
        { "Integrations", "puzzlepiece.extension", makeIntegrationsPane },
    };
    auto *presenter = new SettingsPresenter(services.settingsPanes, &window);
    handleCommand(&window, Command::settings, [=, &window] {
        const QWidget *assistant = window.rightColumn().content();
        const bool isFromAssistant = assistant && assistant->isAncestorOf(QApplication::focusWidget());
        closePopups();
        presenter->show(isFromAssistant ? aiPane : QString());
    });
    services.showSettings = std::bind_front(&SettingsPresenter::show, presenter);
    services.quitSteps.add(QuitSteps::Stage::endWork, "Saving the settings", std::chrono::seconds(5),
                           [presenter] { return presenter->closeAndFinishSaving(); });

    const Updater updater;
    handleCommand(
        &window, Command::checkForUpdates, [updater] { updater.checkForUpdates(); },
        [updater] { return updater.canCheckForUpdates(); });
}
