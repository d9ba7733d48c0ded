#include "cloud/views/CloudAppearance.h"

#include "cloud/CloudAccountStore.h"
#include "platform/text/CountText.h"

using namespace DesignTokens;

QString providerSymbol(CloudProvider provider)
{
    return provider == CloudProvider::neon ? "leaf.fill" : "CloudProviders/supabase";
}

DynamicColor providerColor(CloudProvider provider)
{
    return provider == CloudProvider::neon ? Color::systemPurple : supabaseBrandColor;
}

CloudAccountSummary accountSummary(const CloudAccountStore &store, const CloudAccount &account)
{
    switch (account.status) {
    case CloudAccountStatus::refreshing: return { "Refreshing…", Color::tertiaryLabel };
    case CloudAccountStatus::needsReauth: return { "Reconnect", Color::systemRed };
    case CloudAccountStatus::syncFailed: return { "Sync failed", Color::systemRed };
    case CloudAccountStatus::connected: break;
    }
    const auto projects = store.projects(account.id);
    return { projects ? counted(projects->size(), "project") : QString(), Color::tertiaryLabel };
}
