#pragma once

#include <QString>

// The program's log, on standard error: "[Component] message". Any thread may write. Secrets, connection URIs and
// the text of statements never go here.

/// Written only with QT_LOGGING_RULES="com.brindle.app.info=true".
void logInfo(const char *component, const QString &message);
void logError(const char *component, const QString &message);
