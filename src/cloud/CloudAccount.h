#pragma once

#include "platform/RawValue.h"
#include "platform/Timestamp.h"

#include <QUuid>

/// Only Supabase accounts can be linked.
enum class CloudProvider { supabase, neon };
constexpr auto rawValues(CloudProvider) { return std::array { "supabase", "neon" }; }

/// How the last listing of an account's projects went.
enum class CloudAccountStatus { connected, refreshing, needsReauth, syncFailed };
constexpr auto rawValues(CloudAccountStatus)
{
    return std::array { "connected", "refreshing", "needsReauth", "syncFailed" };
}

/// One linked account. Its tokens lie in the Keychain, under its `id`.
struct CloudAccount {
    QUuid id = QUuid::createUuid();
    CloudProvider provider = CloudProvider::supabase;
    /// Tells the accounts of one provider apart. It need not be an address that takes mail.
    QString userEmail;
    std::optional<QString> userDisplayName;
    Timestamp createdAt = currentTimestamp();
    CloudAccountStatus status = CloudAccountStatus::connected;
    std::optional<Timestamp> lastRefreshedAt;

    bool operator==(const CloudAccount &) const = default;
};

inline QString providerName(CloudProvider provider) { return provider == CloudProvider::neon ? "Neon" : "Supabase"; }
