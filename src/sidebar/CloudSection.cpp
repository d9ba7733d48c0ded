#include "sidebar/CloudSection.h"

#include "cloud/views/CloudActions.h"
#include "cloud/views/CloudAppearance.h"
#include "ui/MenuItems.h"

#include <QMenu>

namespace {

void fillProjectMenu(QMenu &menu, const CloudProject &project, CloudAccountStore &store, CloudActions &actions)
{
    for (const char *title : { "Connect", "Open in new tab" })
        menu.addAction(title, [&actions, project] { actions.openCloudProject(project); });
    menu.addAction("Pin as Connection…", [&actions, project] { actions.pin(project); });
    menu.addSeparator();
    menu.addAction("Forget saved password", [&actions, project] { actions.forgetPassword(project); });
    addCopyItem(menu, {}, "Copy connection string", project.connectionString());
    menu.addSeparator();
    menu.addAction("Refresh project list", [&store, project] { store.refresh(project.accountID); });
}

void fillAccountMenu(QMenu &menu, const CloudAccount &account, CloudAccountStore &store, CloudActions &actions)
{
    const auto signInAnew = [&actions] { actions.startCloudLink(true); };
    menu.addAction("Refresh", [&store, account] { store.refresh(account.id); });
    if (account.status == CloudAccountStatus::needsReauth)
        menu.addAction("Reconnect…", signInAnew);
    menu.addSeparator();
    menu.addAction("Disconnect", [&actions, account] { actions.disconnectAccount(account.id); });
    menu.addAction("Link another " + providerName(account.provider) + " account", signInAnew);
}

SidebarItem projectRow(const CloudProject &project, CloudAccountStore &store, CloudActions &actions)
{
    const auto open = [&actions, project] { actions.openCloudProject(project); };
    SidebarItem row {
        .id = project.id,
        .title = project.qualifiedName(),
        .symbolName = "circle.fill",
        .symbolSize = 8,
        .tint = project.trouble().isEmpty() ? supabaseBrandColor : DesignTokens::Color::tertiaryLabel,
        .detail = project.trouble().isEmpty() ? project.region.value_or(QString()) : project.trouble(),
        .onOpen = open,
        .fillMenu = [&store, &actions, project](QMenu &menu) { fillProjectMenu(menu, project, store, actions); },
    };
    if (store.hasSavedPassword(project))
        row.mark = { "key.fill", "Password cached" };
    return row;
}

SidebarItem accountRow(const CloudAccount &account, CloudAccountStore &store, CloudActions &actions)
{
    const CloudAccountSummary summary = accountSummary(store, account);
    SidebarItem row {
        .id = account.id.toString(),
        .title = account.userEmail,
        .titleElision = Qt::ElideRight,
        .symbolName = providerSymbol(account.provider),
        .tint = providerColor(account.provider),
        .detail = summary.text,
        .detailColor = summary.color,
        .explanation = store.refreshFailure(account.id),
        .isOpenAtFirst = store.isNewlyLinked(account.id),
        .onUnfold = [&store, account] { store.refreshIfUnknown(account.id); },
        .fillMenu = [&store, &actions, account](QMenu &menu) { fillAccountMenu(menu, account, store, actions); },
    };
    for (const CloudProject &project : store.projects(account.id).value_or(QList<CloudProject>()))
        row.children.push_back(projectRow(project, store, actions));
    return row;
}

SidebarItem linkRow(CloudActions &actions)
{
    return { .id = "link",
             .title = "Connect Supabase",
             .symbolName = providerSymbol(CloudProvider::supabase),
             .tint = supabaseBrandColor,
             .isLink = true,
             .onOpen = [&actions] { actions.startCloudLink(false); } };
}

}

SidebarSection cloudSection(CloudAccountStore &store, CloudActions &actions)
{
    SidebarSection section { .title = "CLOUD ACCOUNTS", .place = SidebarSection::Place::aboveSchema };
    for (const CloudAccount &account : store.accounts())
        section.items.push_back(accountRow(account, store, actions));
    if (section.items.empty())
        section.items.push_back(linkRow(actions));
    return section;
}
