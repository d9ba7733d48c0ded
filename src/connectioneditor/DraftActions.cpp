#include "connectioneditor/DraftActions.h"

#include "connections/ConnectionManager.h"
#include "model/engine/DatabaseError.h"
#include "platform/waiting/Await.h"
#include "platform/files/Files.h"
#include "platform/Keychain.h"
#include "platform/OwnerCheck.h"
#include "platform/waiting/Stopping.h"

#include <QFileInfo>

namespace {

/// The stored ones are read by the rules of the saved record, so that unticking the owner check does not evade it, nor
/// does removing a password that the server may not want.
QCoro::Task<ConnectionSecrets> secretsToUse(ConnectionDraft draft, Connection saved, std::stop_token stop)
{
    ConnectionSecrets secrets = draft.typedSecrets();
    const bool needsPassword = draft.databaseSecret().usesStored();
    const bool needsSSH = draft.usesTunnel() && draft.sshSecret().usesStored();
    const bool isKnownByHeart = secrets.password || secrets.ssh;
    if (!needsPassword && !needsSSH && (isKnownByHeart || !saved.requiresTouchID))
        co_return secrets;
    const ConnectionSecrets stored = co_await ConnectionSecrets::read(saved, stop);
    if (needsPassword)
        secrets.password = stored.password;
    if (needsSSH)
        secrets.ssh = stored.ssh;
    co_return secrets;
}

bool sendsSSHPassword(const Connection &connection)
{
    return connection.sshConfig && connection.sshConfig->authMethod == SSHAuthMethod::password;
}

/// The account may still hold a key's passphrase, which must be gone before a record sends it to a server.
QCoro::Task<> makeRoomForSSHPassword(QString account)
{
    co_await asTask(keychainDelete(account));
    if (co_await asTask(keychainContains(account))) {
        throw Error("Could not remove the SSH secret that was saved earlier; it would be sent as the password. "
                    "Unlock the key ring and try again.");
    }
}

QCoro::Task<> removeUnwantedSecrets(ConnectionDraft draft, Connection connection)
{
    if (const auto account = ConnectionSecrets::passwordAccount(connection);
        account && draft.databaseSecret().isUnwanted())
        co_await asTask(keychainDelete(*account));
    if (const auto account = ConnectionSecrets::sshAccount(connection); account && draft.sshSecret().isUnwanted())
        co_await asTask(keychainDelete(*account));
    co_await ConnectionSecrets::removeUnused(connection);
}

}

QCoro::Task<> testDraft(ConnectionManager *manager, ConnectionDraft draft, std::stop_token stop)
{
    if (const QFileInfo file(draft.absoluteFilePath()); draft.isSQLite() && !file.exists()) {
        if (!QFileInfo(file.path()).isWritable())
            throw FileError(
                QString("No database can be created in %1: the folder cannot be written.").arg(file.path()));
        throw FileError(
            QString("There is no file %1 yet. Connect creates a new, empty database.").arg(file.filePath()));
    }
    const Connection saved = manager->connection(draft.original.id).value_or(draft.original);
    const ConnectionSecrets secrets = co_await awaitFor(manager, secretsToUse(draft, saved, stop));
    throwIfStopped(stop);
    ConnectionSession session = co_await manager->openSession(draft.appliedTo(saved), { secrets, stop });
    co_await session.close();
}

QCoro::Task<Connection> saveDraft(ConnectionManager *manager, ConnectionDraft draft, ConnectionSecrets secrets,
                                  std::stop_token stop)
{
    const std::optional<Connection> saved = manager->connection(draft.original.id);
    const Connection connection = draft.appliedTo(saved.value_or(draft.original));
    if (saved && saved->requiresTouchID && !connection.requiresTouchID
        && !co_await awaitFor(manager, authenticateDeviceOwner("Turn off the owner check for " + saved->name)))
        throw Error("Only the owner of this account can turn the owner check off. Nothing was saved.");

    bool hasReplacedSSHPassword = false;
    try {
        co_await awaitFor(manager, ConnectionSecrets::store(connection, secrets));
        const auto sshAccount = ConnectionSecrets::sshAccount(connection);
        hasReplacedSSHPassword = saved && sendsSSHPassword(*saved) && sshAccount && secrets.ssh;
        if (saved && sendsSSHPassword(connection) && !secrets.ssh && !draft.sshPassword.keepsStored)
            co_await awaitFor(manager, makeRoomForSSHPassword(*sshAccount));
        // An existing record has its new secrets by now, and so must get the rest too.
        if (!saved && stop.stop_requested())
            throw UserCancelled();
        manager->saveConnection(connection);
    } catch (const Error &) {
        if (!saved)
            launch(ConnectionSecrets::removeAll(connection.id));
        else if (hasReplacedSSHPassword && !sendsSSHPassword(connection))
            launch(asTask(keychainDelete(*ConnectionSecrets::sshAccount(connection))));
        throw;
    }
    if (saved)
        co_await removeUnwantedSecrets(draft, connection);
    co_return connection;
}

QCoro::Task<> connectDraft(ConnectionManager *manager, ConnectionDraft draft, ConnectionSecrets secretsToStore,
                           std::stop_token stop, bool isChosen)
{
    const Connection saved = manager->connection(draft.original.id).value_or(draft.original);
    const ConnectionSecrets secrets = co_await awaitFor(manager, secretsToUse(draft, saved, stop));
    throwIfStopped(stop);
    const auto save = [=] { return saveDraft(manager, draft, secretsToStore, stop); };
    co_await manager->connect(draft.appliedTo(saved), { secrets, stop, {}, save, isChosen });
}

QString failureText(const std::exception &error, const ConnectionDraft &draft)
{
    // libpq indents its hints with tabs.
    const QString message = errorMessage(error).remove('\t').trimmed();
    if (draft.usesTunnel() && dynamic_cast<const DatabaseError *>(&error))
        return QString("%1 (through SSH server %2)").arg(message, draft.sshHost.trimmed());
    return message;
}
