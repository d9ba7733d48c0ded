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
    const QString pane = "Cloud Accounts";
    services.settingsPanes.append({ pane, "cloud", [=] { return new CloudAccountsSettingsView(*store, *actions); } });
    QObject::connect(actions, &CloudActions::applicationNeeded, &window,
                     [=, &services] { services.showSettings(pane, "Client identifier:"); });
}
