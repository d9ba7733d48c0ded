#include "grid/export/FileManager.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDesktopServices>
#include <QFileInfo>
#include <QUrl>

void showInFileManager(const QString &path)
{
    const QString service = "org.freedesktop.FileManager1";
    QDBusMessage message
        = QDBusMessage::createMethodCall(service, "/org/freedesktop/FileManager1", service, "ShowItems");
    message << QStringList { QUrl::fromLocalFile(path).toString(QUrl::FullyEncoded) } << QString();

    auto *call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(message), qApp);
    const auto finish = [call, path] {
        if (call->isError())
            QDesktopServices::openUrl(QUrl::fromLocalFile(QFileInfo(path).absolutePath()));
        call->deleteLater();
    };
    // Without a bus the call has failed already, and no signal comes.
    if (call->isFinished())
        finish();
    else
        QObject::connect(call, &QDBusPendingCallWatcher::finished, call, finish);
}
