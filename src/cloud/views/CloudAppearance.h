#pragma once

#include "cloud/CloudAccount.h"
#include "ui/look/DesignTokens.h"

class CloudAccountStore;

inline constexpr DesignTokens::DynamicColor supabaseBrandColor { 0x087348, 0x3ECF8E };

QString providerSymbol(CloudProvider provider);
DesignTokens::DynamicColor providerColor(CloudProvider provider);

struct CloudAccountSummary {
    QString text;
    DesignTokens::DynamicColor color;
};
/// What stands beside an account in a list: "3 projects", "Refreshing…", "Reconnect" or "Sync failed". A sound
/// account has no text while its projects are unknown.
CloudAccountSummary accountSummary(const CloudAccountStore &store, const CloudAccount &account);
