#include "connections/ssh/hostkeys/HostKeyStore.h"

#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"

#include <QFile>
#include <QMessageAuthenticationCode>
#include <QSet>

namespace {

struct Entry {
    QByteArray line;
    /// Names separated by commas, or one hashed name as "|1|salt|hash".
    QByteArray hosts;
    HostKey key;
    bool isRevoked = false;

    bool names(const QByteArray &host) const
    {
        const QByteArrayList hashed = hosts.split('|');
        if (hashed.size() != 4)
            return hosts.toLower().split(',').contains(host);
        return QMessageAuthenticationCode::hash(host, QByteArray::fromBase64(hashed[2]), QCryptographicHash::Sha1)
            == QByteArray::fromBase64(hashed[3]);
    }
};

QByteArrayList linesOf(const QString &path) { return readFile(path).value_or("").split('\n'); }

QList<Entry> readEntries(const QString &path)
try {
    QList<Entry> entries;
    int number = 0;
    for (const QByteArray &line : linesOf(path)) {
        ++number;
        const bool isRevoked = line.simplified().startsWith("@revoked ");
        const QByteArrayList fields = line.simplified().split(' ').mid(isRevoked);
        // The other marker with "@" is for a certificate authority, whose key is not the host's.
        if (fields[0].isEmpty() || fields[0].startsWith('#') || fields[0].startsWith('@'))
            continue;
        const auto blob = QByteArray::fromBase64Encoding(fields.value(2), QByteArray::AbortOnBase64DecodingErrors);
        if (blob && !blob.decoded.isEmpty())
            entries.append({ line, fields[0], { QString::fromUtf8(fields[1]), blob.decoded }, isRevoked });
        else
            logError("HostKeyStore", QString("Skipped line %1 of %2").arg(QString::number(number), path));
    }
    return entries;
} catch (const FileError &error) {
    logInfo("HostKeyStore", error.message());
    return {};
}

QList<Entry> allEntries()
{
    return readEntries(HostKeyStore::appKnownHostsPath()) + readEntries(HostKeyStore::userKnownHostsPath());
}

}

namespace HostKeyStore {

QString appKnownHostsPath() { return applicationSupportFolder() + "/known_hosts"; }

QString userKnownHostsPath() { return expandTilde("~/.ssh/known_hosts"); }

QString hostText(const QString &host, quint16 port)
{
    return port == defaultPort ? host : '[' + host + "]:" + QString::number(port);
}

QList<HostKey> knownKeys(const QString &hostText)
{
    const QByteArray host = hostText.toUtf8().toLower();
    QList<HostKey> keys;
    for (const Entry &entry : allEntries()) {
        if (!entry.isRevoked && entry.names(host))
            keys.append(entry.key);
    }
    return keys;
}

bool isRevoked(const HostKey &key)
{
    return std::ranges::any_of(allEntries(),
                               [&key](const Entry &entry) { return entry.isRevoked && entry.key.blob == key.blob; });
}

void saveHostKey(const QString &hostText, const HostKey &key)
{
    try {
        // Read again: another prompt may have saved a key meanwhile.
        QByteArrayList lines = linesOf(appKnownHostsPath());
        lines.removeAll(QByteArray());
        const QSet<QByteArray> present(lines.cbegin(), lines.cend());
        for (const Entry &entry : readEntries(userKnownHostsPath())) {
            if (!present.contains(entry.line))
                lines.append(entry.line);
        }
        lines.append(hostText.toUtf8() + ' ' + key.type.toUtf8() + ' ' + key.blob.toBase64());
        writeFileAtomically(appKnownHostsPath(), lines.join('\n') + '\n');
        logInfo("HostKeyStore", "Saved host key for " + hostText);
    } catch (const FileError &error) {
        logError("HostKeyStore", "Failed to write known_hosts: " + error.message());
    }
}

void removeLines(const QByteArrayList &trimmedLines)
{
    QByteArrayList lines = linesOf(appKnownHostsPath());
    if (lines.removeIf([&trimmedLines](const QByteArray &line) { return trimmedLines.contains(line.trimmed()); }))
        writeFileAtomically(appKnownHostsPath(), lines.join('\n'));
}

void removeAllHosts()
{
    if (QFile file(appKnownHostsPath()); file.exists() && !file.remove())
        throw FileError("Could not remove " + file.fileName() + ": " + file.errorString());
}

}
