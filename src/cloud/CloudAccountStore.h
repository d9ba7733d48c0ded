#pragma once

#include "cloud/CloudAccount.h"
#include "cloud/CloudProject.h"
#include "platform/waiting/LatestRequest.h"
#include "platform/json/JsonFile.h"

#include <QCoroTask>
#include <QObject>
#include <map>

class SupabaseProvider;

/// The linked accounts, and the projects last listed for each. Making it reads one file, and nothing else.
class CloudAccountStore final : public QObject {
    Q_OBJECT
public:
    explicit CloudAccountStore(QObject *parent = nullptr);

    /// In the order of linking.
    const QList<CloudAccount> &accounts() const { return m_accounts; }
    std::optional<CloudAccount> account(const QUuid &id) const;
    /// Nothing until they have been listed in this run.
    std::optional<QList<CloudProject>> projects(const QUuid &accountID) const;
    /// Why the account's last refresh of this run failed; empty when it did not.
    QString refreshFailure(const QUuid &accountID) const;
    /// Whether the user has signed in to it in this run.
    bool isNewlyLinked(const QUuid &accountID) const;

    /// Signs in through the browser, and stops a sign-in that still waits. An account that is in trouble gets the new
    /// tokens; a sound one throws AlreadyLinked. After any failure nothing has changed.
    QCoro::Task<> link(bool forcePromptLogin);
    /// Whoever has asked for that link gets a cancellation.
    void stopLinking() { m_linking.stop(); }
    /// With its secrets. Throws KeychainError, and then the account stays.
    QCoro::Task<> disconnectAccount(QUuid id);
    /// Without its secrets, for when no key ring is there that could hold them.
    void forgetAccount(const QUuid &id);

    /// Lists the projects anew, unless that is under way. The outcome is the account's status.
    void refresh(const QUuid &accountID);
    /// The same while the projects are unknown and the account needs no new sign-in. For whoever comes to show them.
    void refreshIfUnknown(const QUuid &accountID);

    /// Answers from memory.
    bool hasSavedPassword(const CloudProject &project) const;
    /// Throws KeychainError. Does nothing once the project's account is disconnected.
    QCoro::Task<> savePassword(CloudProject project, QString password);
    /// Throws when the key ring is missing or stays locked.
    QCoro::Task<> forgetPassword(CloudProject project);

signals:
    /// Of an account, its projects or their saved passwords.
    void changed();
    /// The accounts hold for this run, but the next start would find those of before.
    void saveFailed(const QString &reason);

private:
    /// What is known of an account in this run only.
    struct Listing {
        std::optional<QList<CloudProject>> projects;
        QString failure;
        bool isNewlyLinked = false;
        LatestRequest request;
    };

    CloudAccount *find(const QUuid &id);
    void save();
    QCoro::Task<> fetchProjects(QUuid accountID);
    QCoro::Task<QString> validAccessToken(QUuid accountID, SupabaseProvider provider, std::stop_token stop);
    void noteListed(const QUuid &accountID, const QList<CloudProject> &projects);
    void noteFailure(const QUuid &accountID, CloudAccountStatus status, const QString &reason);
    QCoro::Task<> lookUpPassword(CloudProject project);

    JsonFile m_file;
    QList<CloudAccount> m_accounts;
    std::map<QUuid, Listing> m_listings;
    /// By Keychain account, for those that were looked up.
    QHash<QString, bool> m_hasPassword;
    LatestRequest m_linking;
};
