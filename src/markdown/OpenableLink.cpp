#include "markdown/OpenableLink.h"

QUrl openableLink(const QString &address)
{
    const QUrl url(address);
    // Some mail programs attach the file that a parameter names.
    if (url.isValid() && url.scheme() == "mailto")
        return url.adjusted(QUrl::RemoveQuery | QUrl::RemoveFragment);
    const bool isWeb = url.scheme() == "http" || url.scheme() == "https";
    return url.isValid() && isWeb && !url.host().isEmpty() ? url : QUrl();
}
