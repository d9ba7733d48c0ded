#include "settings/integrations/SSHSettingsView.h"

#include "connections/ssh/hostkeys/HostKeyStore.h"
#include "platform/waiting/Await.h"
#include "platform/Error.h"
#include "platform/waiting/SerialQueue.h"
#include "settings/integrations/KnownHostList.h"
#include "ui/look/Symbols.h"
#include "ui/feedback/Spinner.h"
#include "ui/overlays/Alerts.h"

#include <QPushButton>

using namespace DesignTokens;

static QWidget *makeEmptyCard()
{
    const auto centred = [](QWidget *widget) { return makeRow({ nullptr, widget, nullptr }); };
    QWidget *column = makeColumn({
        centred(new SymbolView("lock.shield", Color::secondaryLabel, 28)),
        centred(new Label("No trusted hosts yet", Font::headline())),
        centred(
            new Label("Hosts are added automatically when you connect via SSH.", Font::small(), Color::secondaryLabel)),
    });
    column->setContentsMargins(0, 12, 0, 12);
    auto *card = new SettingsCard;
    card->addRow({ column });
    return card;
}

static QFuture<QList<KnownHostEntry>> readInBackground(const QString &path)
{
    return runInBackground([path] { return parseKnownHosts(path); });
}

SSHSettingsView::SSHSettingsView() : m_hosts(new ChangingView)
{
    addCard("Trusted SSH Hosts")
        ->addRow({ makeNote("Hosts verified on first connection (Trust On First Use). Removing a host will prompt "
                            "verification again on next connect.") });
    add(m_hosts);
    m_hosts->setContent(makeRow({ new Spinner, makeNote("Loading known hosts...") }));
    launch(loadEntries());
}

QCoro::Task<> SSHSettingsView::loadEntries()
{
    const auto stop = m_loading.begin();
    const auto appEntries = co_await awaitFor(this, readInBackground(HostKeyStore::appKnownHostsPath()));
    const auto systemEntries = co_await awaitFor(this, readInBackground(HostKeyStore::userKnownHostsPath()));
    if (stop.stop_requested())
        co_return;
    auto *cards = new SettingsForm;
    if (!appEntries.isEmpty())
        cards->add(makeAppHostsCard(appEntries));
    if (!systemEntries.isEmpty()) {
        cards->addCard("System Hosts (read-only)")
            ->addRow({ new KnownHostList(systemEntries, KnownHostList::Source::system) });
    }
    if (appEntries.isEmpty() && systemEntries.isEmpty())
        cards->add(makeEmptyCard());
    m_hosts->setContent(cards);
}

QWidget *SSHSettingsView::makeAppHostsCard(const QList<KnownHostEntry> &entries)
{
    auto *list = new KnownHostList(entries, KnownHostList::Source::app);
    auto *removeSelected = new QPushButton("Remove Selected");
    removeSelected->setEnabled(false);
    connect(list, &QListWidget::itemSelectionChanged, removeSelected,
            [=] { removeSelected->setEnabled(list->selectionModel()->hasSelection()); });
    connect(removeSelected, &QPushButton::clicked, this, [this, list] {
        const auto answer = confirmDestructive(this, "Remove Selected Hosts?",
                                               "You will be prompted to verify these hosts again on next connection.",
                                               "Remove", alwaysSo);
        launch(removeIfConfirmed(answer, std::bind_front(HostKeyStore::removeLines, list->selectedLines())));
    });
    auto *removeAll = new QPushButton("Remove All");
    connect(removeAll, &QPushButton::clicked, this, [this] {
        const auto answer = confirmDestructive(
            this, "Remove All Trusted Hosts?",
            "All app-local trusted hosts will be removed. System hosts are not affected.", "Remove All", alwaysSo);
        launch(removeIfConfirmed(answer, HostKeyStore::removeAllHosts));
    });

    auto *card = new SettingsCard("App Trusted Hosts");
    card->addRow({ list });
    card->addRow({ removeSelected, removeAll, nullptr });
    card->addDetail(
        { new SymbolView("info.circle", Color::secondaryLabel, 14), makeLiteral(HostKeyStore::appKnownHostsPath()) });
    return card;
}

QCoro::Task<> SSHSettingsView::removeIfConfirmed(QFuture<bool> answer, std::function<void()> remove)
{
    if (!co_await awaitFor(this, answer))
        co_return;
    try {
        remove();
    } catch (const std::exception &error) {
        showAlert(this, "The hosts are still trusted", errorMessage(error));
    }
    co_await loadEntries();
}
