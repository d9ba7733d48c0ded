#pragma once

#include "model/connection/Connection.h"

#include <QMap>

/// The variables with which psql and its kin log in as this program does, straight to the saved host.
QMap<QString, QString> postgreSQLVariables(const Connection &connection, const std::optional<QString> &password);
