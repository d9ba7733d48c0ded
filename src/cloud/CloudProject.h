#pragma once

#include "model/connection/Connection.h"

/// One PostgreSQL database of a linked account. Projects are never written to disk.
struct CloudProject {
    /// The provider's own reference.
    QString id;
    QUuid accountID;
    QString displayName;
    std::optional<QString> orgName;
    QString host;
    /// The provider has not said where the database is.
    bool isHostGuessed = false;
    qint64 port = 5432;
    QString database = "postgres";
    QString user;
    SSLMode sslMode = SSLMode::require;
    std::optional<QString> region;
    /// In the provider's words, such as "ACTIVE_HEALTHY" and "COMING_UP"; empty where it sent none.
    QString status;

    /// "Acme / shop", or "shop" without an organization.
    QString qualifiedName() const;
    /// "paused", "coming up"; empty for a project that should answer.
    QString trouble() const;
    /// What to do about the trouble. As of the last listing, so it forbids nothing, but explains a failure.
    QString advice() const;
    /// A new one at each call, under the qualified name.
    Connection makeConnection() const;
    /// With four asterisks for the password.
    QString connectionString() const;

    bool operator==(const CloudProject &) const = default;
};
