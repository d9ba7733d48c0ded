#include "cloud/CloudAccountStore.h"

#include "cloud/CloudAccountJson.h"
#include "cloud/CloudErrors.h"
#include "cloud/signin/OAuthSession.h"
#include "platform/waiting/Await.h"
#include "platform/files/Folders.h"
#include "platform/Keychain.h"
#include "platform/Log.h"
#include "platform/waiting/Stopping.h"

using enum CloudAccountStatus;

static constexpr auto logComponent = "CloudAccountStore";

CloudAccountStore::CloudAccountStore(QObject *parent)
    : QObject(parent),
      m_file(applicationSupportFolder() + "/cloud-accounts.json", logComponent),
      m_accounts(m_file.load<QList<CloudAccount>>().value_or(QList<CloudAccount>()))
{
    for (CloudAccount &account : m_accounts) {
        if (account.status == refreshing) // that refresh never ended
            account.status = syncFailed;
    }
}

std::optional<CloudAccount> CloudAccountStore::account(const QUuid &id) const
{
    const auto found = std::ranges::find(m_accounts, id, &CloudAccount::id);
    return found == m_accounts.end() ? std::nullopt : std::optional(*found);
}

CloudAccount *CloudAccountStore::find(const QUuid &id)
{
    const auto found = std::ranges::find(m_accounts, id, &CloudAccount::id);
    return found == m_accounts.end() ? nullptr : &*found;
}

std::optional<QList<CloudProject>> CloudAccountStore::projects(const QUuid &accountID) const
{
    return m_listings.contains(accountID) ? m_listings.at(accountID).projects : std::nullopt;
}

QString CloudAccountStore::refreshFailure(const QUuid &accountID) const
{
    return m_listings.contains(accountID) ? m_listings.at(accountID).failure : QString();
}

bool CloudAccountStore::isNewlyLinked(const QUuid &accountID) const
{
    return m_listings.contains(accountID) && m_listings.at(accountID).isNewlyLinked;
}

void CloudAccountStore::save()
{
    try {
        m_file.save(m_accounts, 2);
    } catch (const std::exception &error) {
        logError(logComponent, "save failed: " + errorMessage(error));
        emit saveFailed(errorMessage(error));
    }
    emit changed();
}

// Linking and disconnecting

QCoro::Task<> CloudAccountStore::link(bool forcePromptLogin)
{
    const auto stop = m_linking.begin();
    const auto provider = co_await awaitFor(this, SupabaseProvider::configured());
    const auto tokens = co_await awaitFor(this, OAuthSession::authorize(provider, forcePromptLogin, stop));
    const auto identity = co_await awaitFor(this, provider.fetchIdentity(tokens.accessToken, stop));

    CloudAccount linked { .userEmail = identity.userEmail };
    for (const CloudAccount &known : std::as_const(m_accounts)) {
        if (known.provider != linked.provider || known.userEmail != linked.userEmail)
            continue;
        if (known.status == connected)
            throw AlreadyLinked(known.userEmail);
        linked = known;
    }
    const auto projects = co_await awaitFor(this, provider.fetchProjects(linked.id, tokens.accessToken, stop));
    co_await awaitFor(this, CloudSecrets::saveTokens(tokens, linked.id));
    if (stop.stop_requested()) {
        if (!find(linked.id))
            co_await awaitFor(this, CloudSecrets::removeAll(linked.id));
        throw UserCancelled();
    }

    if (!find(linked.id))
        m_accounts << linked;
    find(linked.id)->userDisplayName = identity.displayName;
    m_listings[linked.id].request.stop(); // what the old tokens come to is of no interest
    m_listings[linked.id].isNewlyLinked = true;
    noteListed(linked.id, projects);
}

QCoro::Task<> CloudAccountStore::disconnectAccount(QUuid id)
{
    co_await awaitFor(this, CloudSecrets::removeAll(id));
    forgetAccount(id);
    // Tokens or a password may have been handed to the key ring while it was busy with the above.
    co_await awaitFor(this, CloudSecrets::removeAll(id));
}

void CloudAccountStore::forgetAccount(const QUuid &id)
{
    m_accounts.removeIf([&](const CloudAccount &account) { return account.id == id; });
    m_listings.erase(id);
    save();
}

// Listing projects

void CloudAccountStore::refresh(const QUuid &accountID)
{
    CloudAccount *account = find(accountID);
    // A refresh token may be good for one use only, so two requests must never send the same.
    if (!account || account->status == refreshing)
        return;
    account->status = refreshing;
    m_listings[accountID].failure.clear();
    emit changed();
    launch(fetchProjects(accountID));
}

void CloudAccountStore::refreshIfUnknown(const QUuid &accountID)
{
    if (const CloudAccount *account = find(accountID);
        account && account->status != needsReauth && !projects(accountID))
        refresh(accountID);
}

QCoro::Task<> CloudAccountStore::fetchProjects(QUuid accountID)
{
    const auto stop = m_listings[accountID].request.begin();
    try {
        const auto provider = co_await awaitFor(this, SupabaseProvider::configured());
        const QString accessToken = co_await validAccessToken(accountID, provider, stop);
        const auto projects = co_await awaitFor(this, provider.fetchProjects(accountID, accessToken, stop));
        if (!stop.stop_requested())
            noteListed(accountID, projects);
    } catch (const std::exception &error) {
        const bool needsSignIn = dynamic_cast<const SignInExpired *>(&error);
        if (!stop.stop_requested())
            noteFailure(accountID, needsSignIn ? needsReauth : syncFailed, errorMessage(error));
    }
}

QCoro::Task<QString> CloudAccountStore::validAccessToken(QUuid accountID, SupabaseProvider provider,
                                                         std::stop_token stop)
{
    const auto stored = co_await awaitFor(this, CloudSecrets::loadTokens(accountID));
    if (!stored)
        throw SignInExpired();
    if (stored->expiresAt > currentTimestamp() + std::chrono::minutes(5))
        co_return stored->accessToken;
    const OAuthTokens renewed = co_await awaitFor(this, provider.refreshTokens(stored->refreshToken, stop));
    throwIfStopped(stop);
    co_await awaitFor(this, CloudSecrets::saveTokens(renewed, accountID));
    co_return renewed.accessToken;
}

void CloudAccountStore::noteListed(const QUuid &accountID, const QList<CloudProject> &projects)
{
    CloudAccount *account = find(accountID);
    account->status = connected;
    account->lastRefreshedAt = currentTimestamp();
    m_listings[accountID].projects = projects;
    m_listings[accountID].failure.clear();
    for (const CloudProject &project : projects) {
        if (!m_hasPassword.contains(CloudSecrets::passwordAccount(project)))
            launch(lookUpPassword(project));
    }
    save();
}

void CloudAccountStore::noteFailure(const QUuid &accountID, CloudAccountStatus status, const QString &reason)
{
    find(accountID)->status = status;
    m_listings[accountID].failure = reason;
    save();
}

// The passwords of projects

bool CloudAccountStore::hasSavedPassword(const CloudProject &project) const
{
    return m_hasPassword.value(CloudSecrets::passwordAccount(project));
}

QCoro::Task<> CloudAccountStore::savePassword(CloudProject project, QString password)
{
    if (!find(project.accountID))
        co_return;
    co_await awaitFor(this, keychainSave(password, CloudSecrets::passwordAccount(project)));
    co_await lookUpPassword(project);
}

QCoro::Task<> CloudAccountStore::forgetPassword(CloudProject project)
{
    co_await awaitFor(this, CloudSecrets::remove(CloudSecrets::passwordAccount(project)));
    co_await lookUpPassword(project);
}

QCoro::Task<> CloudAccountStore::lookUpPassword(CloudProject project)
{
    const QString account = CloudSecrets::passwordAccount(project);
    const bool isSaved = co_await awaitFor(this, keychainContains(account));
    if (std::exchange(m_hasPassword[account], isSaved) != isSaved)
        emit changed();
}
