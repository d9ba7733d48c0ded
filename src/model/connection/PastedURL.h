#pragma once

#include "model/connection/Connection.h"

/// What a connection URL says, or why it cannot be read.
struct PastedURL {
    /// Without the password. Present exactly when `problem` is empty.
    std::optional<Connection> connection;
    QString password;
    /// Whether the URL names the connection's SSL mode; else that is the default.
    bool namesSSLMode = false;
    /// The names of what the URL asks for and the connection does not hold.
    QStringList unusedParameters;
    /// Never repeats the URL, which may hold a password.
    QString problem;

    static PastedURL read(const QString &text);
    /// As `read`, but the URL of another engine is a problem too.
    static PastedURL readMongoURI(const QString &text);
};

/// "host", "host:port" or "[::1]:port". A bare IPv6 address is all host.
struct ServerAddress {
    QString host;
    std::optional<QString> port;

    static ServerAddress split(const QString &text);
};

/// Empty for a number from 1 to 65535.
QString portProblem(const QString &port);
/// The same for the first wrong port among addresses.
QString portProblem(const QStringList &addresses);
