#pragma once

#include "model/connection/Connection.h"

#include <QProcessEnvironment>

/// What a command-line client needs to reach a connection's database.
struct TerminalLogin {
    Connection connection;
    std::optional<QString> password;
    /// Where the server answers on 127.0.0.1, when that is the way to it: through a tunnel, or inside its container.
    std::optional<quint16> loopbackPort;

    /// The saved host is then as the SSH server sees it: from here, "localhost" would be another database.
    bool lacksTunnel() const { return connection.sshConfig && !loopbackPort; }

    /// The variables that the clients of the connection's engine read. They hold the password.
    QProcessEnvironment environment() const;
    QString mongoURI() const;
    /// MySQL's clients take no password from the environment.
    QString mySQLOptionFile() const;
};

/// Whether its clients run in a Docker container.
bool hasContainer(const Connection &connection);
