#pragma once

#include "engines/sql/mysql/KnownMySQLServer.h"
#include "model/connection/Connection.h"

/// MySQL hides that it does not know a user by asking for any of its own methods, so all must be among these.
inline constexpr char mySQLMethods[] = "mysql_native_password,client_ed25519,caching_sha2_password,sha256_password";
/// The SHA-2 methods encrypt the password with whatever key they are sent.
inline constexpr char mySQLMethodsOnOpenLine[] = "mysql_native_password,client_ed25519";

/// All that it takes to open a connection to a MySQL or MariaDB server.
struct MySQLLogin {
    QString host;
    qint64 port = 0;
    /// The name that the certificate must bear; through a tunnel it is not `host`.
    QString certificateHost;
    SSLMode sslMode = SSLMode::prefer;
    QString user;
    std::optional<QString> password;
    QString database;
    std::shared_ptr<KnownMySQLServer> server = std::make_shared<KnownMySQLServer>();
};
