#pragma once

#include "model/connection/Connection.h"
#include "terminal/presets/ClientFile.h"

#include <QProcessEnvironment>
#include <vector>

/// What a command-line client needs to reach a connection's database.
struct TerminalLogin {
    Connection connection;
    std::optional<QString> password;
    /// Where the server answers on 127.0.0.1, when that is the way to it: through a tunnel, or inside its container.
    std::optional<quint16> loopbackPort;
    /// There may be no TLS on the way, and others who read along. For MySQL's client it is known that there is none.
    bool mayBeOverheard = false;

    /// The variables that the clients of the connection's engine read. PostgreSQL's find the password in a file that is
    /// added: what a terminal has started may outlive the program, and then anybody can take the port that it knows.
    QProcessEnvironment environment(std::vector<ClientFile> &files) const;
    QString mongoURI() const;
    /// For `mongosh`, which would show a URI among its arguments.
    QString mongoScript() const;
    /// Names the files that it adds.
    QString mySQLOptionFile(std::vector<ClientFile> &files) const;
};

/// Whether its clients run in a Docker container.
bool hasContainer(const Connection &connection);
