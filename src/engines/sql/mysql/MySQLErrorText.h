#pragma once

#include <QString>

/// What the user reads for an error of the server or the client library.
QString mySQLErrorText(unsigned code, const QString &message);

/// Whether the client library has raised the error, and not the server.
bool isOfMySQLClient(unsigned code);
