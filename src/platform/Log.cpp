#include "platform/Log.h"

#include <QLoggingCategory>

static const QLoggingCategory &category()
{
    static const QLoggingCategory instance("com.brindle.app", QtWarningMsg);
    return instance;
}

void logInfo(const char *component, const QString &message)
{
    qCInfo(category, "[%s] %s", component, qUtf8Printable(message));
}

void logError(const char *component, const QString &message)
{
    qCWarning(category, "[%s] %s", component, qUtf8Printable(message));
}
