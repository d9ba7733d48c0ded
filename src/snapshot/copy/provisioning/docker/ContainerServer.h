#pragma once

// Reaching the PostgreSQL server of a container.

#include "model/connection/Connection.h"

#include <QCoroTask>
#include <stop_token>

class PostgreSQLEngine;

/// What Docker says about where the server's port is published. Throws `dockerContainerDied`.
QCoro::Task<QString> describePublishedPort(QString container, QString docker, std::stop_token stop);

/// The port that such a description names.
std::optional<int> parsePublishedPort(const QString &description);

/// Tries for about two minutes, as long as the container runs, and gives an engine for the caller to disconnect. Throws
/// `dockerContainerDied` or `dockerDidNotBecomeReady`.
QCoro::Task<std::shared_ptr<PostgreSQLEngine>> waitForPostgreSQL(QString container, Connection connection,
                                                                 QString password, std::stop_token stop);
