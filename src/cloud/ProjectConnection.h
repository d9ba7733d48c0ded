#pragma once

#include "cloud/CloudProject.h"

#include <QCoroTask>
#include <stop_token>

class ConnectionManager;

/// Logs in and out again. Throws what the engine throws, or a cancellation after a stop.
QCoro::Task<> testCloudProjectConnection(ConnectionManager *connections, CloudProject project, QString password,
                                         std::stop_token stop);

/// The server was reached and said no. No other failure tells anything about the password.
bool isRefusedLogin(const std::exception &error);

/// Brings the first saved connection to the same host, database and user up to date, or adds one. Throws FileError.
Connection saveProjectConnection(ConnectionManager &connections, const CloudProject &project, const QString &name);
