#include "app/features/Features.h"
#include "cloud/views/CloudActions.h"
#include "settings/cloud/CloudAccountsSettingsView.h"
#include "sidebar/SidebarContainerViewController.h"
#include "tabcontent/frame/TabContentContainer.h"

void addCloudAccounts(Services &services, MainWindowController &window)
{
    auto *store = new CloudAccountStore(&services.owner);
    auto *actions = new CloudActions(*store, services.connections, &window.tabContents());
    window.sidebar().showCloudAccounts(*store, *actions);
    services.settingsPanes.append(
        { "Cloud Accounts", "cloud", [=] { return new CloudAccountsSettingsView(*store, *actions); } });
}
