#pragma once

#include "model/connection/Connection.h"

#include <QProcessEnvironment>

/// What a command-line client needs to reach a connection's database.
struct TerminalLogin {
    Connection connection;
    std::optional<QString> password;
    /// Where the server answers on 127.0.0.1, when that is the way to it: through a tunnel, or inside its container.
    std::optional<quint16> loopbackPort;
    /// There may be no TLS on the way, and others who read along. For MySQL's client it is known that there is none.
    bool mayBeOverheard = false;

    /// The variables that the clients of the connection's engine read. They hold the password.
    QProcessEnvironment environment() const;
    QString mongoURI() const;
    /// For `mongosh`, which would show a URI among its arguments.
    QString mongoScript() const;
    /// The folder holds the only plug-ins with which MariaDB's client may log in where others read along.
    QString mySQLOptionFile(const QString &harmlessPlugins) const;
};

/// Whether its clients run in a Docker container.
bool hasContainer(const Connection &connection);
