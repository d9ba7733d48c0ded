#pragma once

#include "engines/sql/mysql/KnownMySQLServer.h"
#include "model/connection/Connection.h"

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
