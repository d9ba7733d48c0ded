#include "settings/integrations/KnownHostEntry.h"

#include "connections/ssh/hostkeys/HostKeyStore.h"
#include "platform/files/Files.h"

static QString displayHost(const QString &field)
{
    const qsizetype closing = field.indexOf(']');
    if (!field.startsWith('[') || closing < 0)
        return field;
    const QString host = field.sliced(1, closing - 1);
    const QString rest = field.sliced(closing + 1);
    const uint port = rest.startsWith(':') ? rest.sliced(1).toUInt() : 0;
    return port == 0 || port == HostKeyStore::defaultPort ? host : host + ':' + QString::number(port);
}

static QString keyTypeBadge(QString type) { return type.remove("ssh-").replace("ecdsa-sha2-", "ecdsa-").toUpper(); }

static QString fingerprint(const QByteArray &base64)
{
    const auto key = QByteArray::fromBase64Encoding(base64, QByteArray::AbortOnBase64DecodingErrors);
    return key ? HostKey { .blob = key.decoded }.fingerprint() : "unknown";
}

QList<KnownHostEntry> parseKnownHosts(const QString &path)
try {
    QList<KnownHostEntry> entries;
    for (const QByteArray &line : readFile(path).value_or("").split('\n')) {
        const QByteArrayList fields = line.simplified().split(' ');
        if (fields.size() >= 3 && !fields[0].startsWith('#'))
            entries.append({ displayHost(fields[0]), keyTypeBadge(fields[1]), fingerprint(fields[2]), line.trimmed() });
    }
    return entries;
} catch (const FileError &) {
    return {};
}
