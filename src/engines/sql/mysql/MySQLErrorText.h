#pragma once

#include <QString>

/// What the user reads for an error of the server or the client library.
QString mySQLErrorText(unsigned code, const QString &message);
