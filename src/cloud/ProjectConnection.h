#pragma once

#include "cloud/CloudProject.h"

#include <QCoroTask>
#include <stop_token>

class CloudAccountStore;
class ConnectionManager;

std::optional<Connection> savedConnectionTo(const CloudProject &project, const ConnectionManager &connections);

/// What may keep a saved connection from its project, as far as the projects have been listed. Empty for others.
QString projectAdvice(const Connection &connection, const CloudAccountStore &accounts);

/// Logs in as `saveProjectConnection` would, and out again. Throws what the engine throws, or a cancellation after a
/// stop.
QCoro::Task<> testCloudProjectConnection(ConnectionManager *connections, CloudProject project, QString password,
                                         std::stop_token stop);

/// The server was reached and said no. No other failure tells anything about the password.
bool isRefusedLogin(const std::exception &error);

/// Adds a connection to the project, unless one is saved: that keeps what the user has set in it. `newName` may be empty.
/// Throws FileError.
Connection saveProjectConnection(ConnectionManager &connections, const CloudProject &project, const QString &newName);
