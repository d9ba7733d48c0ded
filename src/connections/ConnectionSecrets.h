#pragma once

#include "model/connection/Connection.h"
#include "platform/Asker.h"
#include "platform/Error.h"

#include <QCoroTask>
#include <stop_token>

/// The user did not allow this connect. No failure for whoever has refused it; an agent or `brin` reads the message.
class ConnectRefused final : public Error {
public:
    ConnectRefused(const Connection &connection, const Asker &asker);
    bool isCancellation() const override { return true; }
};

/// The secrets of a connection, which live in the Keychain and nowhere else.
struct ConnectionSecrets {
    /// The database password, or the key of an encrypted SQLite file.
    std::optional<QString> password;
    /// The SSH password, or the passphrase of the key file.
    std::optional<QString> ssh;

    /// The Keychain account of `password`; none for a SQLite file without encryption.
    static std::optional<QString> passwordAccount(const Connection &connection);
    /// The Keychain account of `ssh`; none without a tunnel, or when the agent logs in.
    static std::optional<QString> sshAccount(const Connection &connection);

    /// What is stored. Where the connection requires it the owner is asked, once, also if it has no secret; the server may
    /// want none either, so without this leave nobody may connect. Throws ConnectRefused, UserCancelled on a stop, and
    /// KeychainError when the key ring is silent for the time that a connection may take; the user may take any time to
    /// unlock it.
    static QCoro::Task<ConnectionSecrets> read(Connection connection, std::stop_token stop = {}, Asker asker = {});

    /// Saves those of `secrets` that are present and that the connection uses; the others stay as they are.
    /// Throws KeychainError. Without the user's leave nothing is saved for an asker, which is no error.
    static QCoro::Task<> store(Connection connection, ConnectionSecrets secrets, Asker asker = {});

    /// Deletes what the connection, as it is now, has no use for.
    static QCoro::Task<> removeUnused(Connection connection);
    static QCoro::Task<> removeAll(QUuid connectionID);
};
