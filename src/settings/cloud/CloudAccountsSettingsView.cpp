#include "settings/cloud/CloudAccountsSettingsView.h"

#include "cloud/views/CloudActions.h"
#include "cloud/views/CloudAppearance.h"
#include "platform/text/CountText.h"
#include "platform/text/TimeText.h"
#include "settings/cloud/SupabaseApplicationCard.h"
#include "ui/FocusOrder.h"
#include "ui/look/Symbols.h"
#include "ui/UpdateWhileShown.h"

#include <QLayout>
#include <QPushButton>

using namespace DesignTokens;

namespace {

/// In the order of CloudAccountStatus.
constexpr std::pair<const char *, DynamicColor> statusTexts[] {
    { "Connected", Color::success },
    { "Refreshing…", Color::secondaryLabel },
    { "⚠ Reauth needed", Color::systemOrange },
    { "⚠ Sync failed", Color::systemGray },
};

QString factsOf(const CloudAccountStore &store, const CloudAccount &account)
{
    QStringList facts;
    if (const auto projects = store.projects(account.id))
        facts << counted(projects->size(), "project");
    if (account.lastRefreshedAt)
        facts << "Last refreshed " + relativeTimeText(*account.lastRefreshedAt, RelativeStyle::named);
    return facts.join(" · ");
}

QPushButton *makeActionButton(const QString &title, std::function<void()> action)
{
    QPushButton *button = makeSmallButton(title);
    QObject::connect(button, &QPushButton::clicked, std::move(action));
    return button;
}

/// Its rows follow the store in place, so that the focus stays where it is.
void addAccount(SettingsCard *card, const CloudAccount &account, CloudAccountStore &store, CloudActions &actions)
{
    const QUuid id = account.id;
    auto *status = new Label({}, Font::caption());
    Label *facts = makeNote({});
    Label *failure = makeNote({}, Color::error);
    failure->setTextInteractionFlags(Qt::TextSelectableByMouse);
    QPushButton *refresh = makeActionButton("Refresh", [&store, id] { store.refresh(id); });
    QPushButton *reconnect = makeActionButton("Reconnect", [&actions] { actions.startCloudLink(true); });
    QPushButton *disconnect = makeActionButton("Disconnect", [&actions, id] { actions.disconnectAccount(id); });

    card->addRow({ new SymbolView(providerSymbol(account.provider), providerColor(account.provider)),
                   new ElidedLabel(account.userEmail, Font::bodyMedium()), nullptr, status });
    QWidget *failureRow = card->addDetail({ failure });
    card->addDetail({ facts, refresh, reconnect, disconnect });

    const auto update = [=, &store] {
        const auto current = store.account(id);
        if (!current)
            return;
        const auto &[text, color] = statusTexts[int(current->status)];
        status->setText(text);
        status->setColor(color);
        facts->setText(factsOf(store, *current));
        failure->setText(errorExcerpt(store.refreshFailure(id)));
        failureRow->setHidden(failure->text().isEmpty());
        setEnabledKeepingFocus(refresh, current->status != CloudAccountStatus::refreshing);
        reconnect->setVisible(current->status == CloudAccountStatus::needsReauth);
    };
    update();
    updateWhileShown(card, update);
    QObject::connect(&store, &CloudAccountStore::changed, card, update);
}

QWidget *makeProviderCard(CloudProvider provider, CloudAccountStore &store, CloudActions &actions)
{
    const QString name = providerName(provider);
    auto *card = new SettingsCard(name);
    bool hasAccount = false;
    for (const CloudAccount &account : store.accounts()) {
        if (account.provider == provider) {
            addAccount(card, account, store, actions);
            hasAccount = true;
        }
    }
    QPushButton *link = makeActionButton((hasAccount ? "+ Link another " : "+ Link ") + name + " account",
                                         [&actions, hasAccount] { actions.startCloudLink(hasAccount); });
    if (provider != CloudProvider::supabase) {
        link->setEnabled(false);
        link->setToolTip("Coming soon");
    }
    card->addRow({ makeNote(hasAccount ? QString() : "No " + name + " accounts linked yet."), link });
    return card;
}

}

CloudAccountsSettingsView::CloudAccountsSettingsView(CloudAccountStore &store, CloudActions &actions)
    : m_store(store),
      m_actions(actions),
      m_providers(new ChangingView)
{
    add(m_providers);
    add(makeSupabaseApplicationCard());
    for (const CloudAccount &account : QList(store.accounts()))
        store.refreshIfUnknown(account.id);
    showAccounts();
    connect(&store, &CloudAccountStore::changed, this, &CloudAccountsSettingsView::showAccounts);
}

void CloudAccountsSettingsView::showAccounts()
{
    QList<QUuid> ids;
    for (const CloudAccount &account : m_store.accounts())
        ids << account.id;
    if (std::exchange(m_shownAccounts, ids) == ids)
        return;
    QWidgetList cards;
    for (const CloudProvider provider : allCases<CloudProvider>())
        cards << makeProviderCard(provider, m_store, m_actions);
    QWidget *column = makeColumn(cards);
    column->layout()->setSpacing(Metric::sectionGap);
    m_providers->setContent(column);
}
