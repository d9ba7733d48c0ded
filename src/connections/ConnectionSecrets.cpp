#include "connections/ConnectionSecrets.h"

#include "model/UserSettings.h"
#include "platform/waiting/Await.h"
#include "platform/Keychain.h"
#include "platform/OwnerCheck.h"
#include "platform/waiting/Stopping.h"
#include "platform/UUID.h"

namespace {

constexpr auto passwordPrefix = "brindle.connection.";
constexpr auto sqliteKeyPrefix = "brindle.sqlite-key.";
constexpr auto sshPrefix = "brindle.ssh.";

QCoro::Task<std::optional<QString>> readSecret(Connection connection, QString account, std::stop_token stop,
                                               Asker asker)
{
    // This question never waits for the user, so only a frozen key ring leaves it unanswered.
    const QFuture<bool> isStored = keychainContains(account);
    co_await waitAtMost(QFuture<void>(isStored), userConnectionTimeout().value_or(std::chrono::seconds(10)), stop);
    if (!isStored.isFinished())
        throw KeychainError::noAnswer();
    if (isStored.result() && !co_await mayUseKeyRing(asker)) {
        throwIfStopped(stop);
        throw ConnectRefused(connection, asker);
    }
    co_return co_await untilStopped(keychainRead(account), stop);
}

/// All are queued before the first wait, so that they are done even if the program is ended next.
QCoro::Task<> removeExcept(QUuid connectionID, QList<std::optional<QString>> keptAccounts)
{
    QList<QFuture<void>> deletions;
    for (const char *prefix : { passwordPrefix, sqliteKeyPrefix, sshPrefix }) {
        const QString account = prefix + uuidText(connectionID);
        if (!keptAccounts.contains(account))
            deletions.append(keychainDelete(account));
    }
    for (const QFuture<void> &deletion : deletions)
        co_await asTask(deletion);
}

}

ConnectRefused::ConnectRefused(const Connection &connection, const Asker &asker)
    : Error(QString("“%1” was not opened: %2")
                .arg(connection.name,
                     asker.gone.stop_requested() ? "nobody has answered Brindle's question in time."
                                                 : "the user has refused it."))
{
}

std::optional<QString> ConnectionSecrets::passwordAccount(const Connection &connection)
{
    if (connection.type != DatabaseType::sqlite)
        return passwordPrefix + uuidText(connection.id);
    if (connection.sqliteEncryptionEnabled)
        return sqliteKeyPrefix + uuidText(connection.id);
    return std::nullopt;
}

std::optional<QString> ConnectionSecrets::sshAccount(const Connection &connection)
{
    if (connection.sshConfig && connection.sshConfig->authMethod != SSHAuthMethod::agent)
        return sshPrefix + uuidText(connection.id);
    return std::nullopt;
}

QCoro::Task<ConnectionSecrets> ConnectionSecrets::read(Connection connection, std::stop_token stop, Asker asker)
{
    ConnectionSecrets secrets;
    const auto ofPassword = passwordAccount(connection), ofSSH = sshAccount(connection);
    const QString reason = (ofPassword || ofSSH ? "Access password for " : "Open ") + connection.name;
    if (connection.requiresTouchID && !co_await authenticateDeviceOwner(reason, asker)) {
        throwIfStopped(stop);
        throw ConnectRefused(connection, asker);
    }
    if (ofPassword)
        secrets.password = co_await readSecret(connection, *ofPassword, stop, asker);
    if (ofSSH)
        secrets.ssh = co_await readSecret(connection, *ofSSH, stop, asker);
    co_return secrets;
}

QCoro::Task<> ConnectionSecrets::store(Connection connection, ConnectionSecrets secrets, Asker asker)
{
    const auto ofPassword = secrets.password ? passwordAccount(connection) : std::nullopt;
    const auto ofSSH = secrets.ssh ? sshAccount(connection) : std::nullopt;
    if ((!ofPassword && !ofSSH) || !co_await mayUseKeyRing(asker))
        co_return;
    if (ofPassword)
        co_await asTask(keychainSave(*secrets.password, *ofPassword));
    if (ofSSH)
        co_await asTask(keychainSave(*secrets.ssh, *ofSSH));
}

QCoro::Task<> ConnectionSecrets::removeUnused(Connection connection)
{
    return removeExcept(connection.id, { passwordAccount(connection), sshAccount(connection) });
}

QCoro::Task<> ConnectionSecrets::removeAll(QUuid connectionID) { return removeExcept(connectionID, {}); }
