#pragma once

#include "support/TestRun.h"

#include <QStringList>
#include <QUuid>

/// A stand-in for the cloud provider, for one test, with a key ring and the settings that lead there. Its one account
/// "acme@supabase" has the projects "Acme / shop" (shopref) and "Acme / blog" (blogref, in eu-west-1).
class CloudService {
public:
    /// With `shop`, that project leads to a real PostgreSQL, whose password is `shopPassword`.
    enum class Databases { none, shop };
    static constexpr auto shopPassword = " sesame+1 ";

    explicit CloudService(Databases databases = Databases::none);
    ~CloudService() { stop(); }
    CloudService(const CloudService &) = delete;

    /// Before the store is made: leaves the account as an earlier run would have, with tokens that have expired.
    static QUuid saveLinkedAccount(const QString &status = "connected");

    /// From now on no refresh token is taken.
    void revokeTokens() const;
    /// As the API words them.
    void setProjects(const QByteArray &json) const;
    /// Neither the API nor the database is reached any more.
    void stop();

    /// The paths that were asked for, in order.
    QStringList requests() const;

private:
    TestRun::Server m_server;
};
