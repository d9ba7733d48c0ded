#pragma once

#include <QList>
#include <QString>

/// One line of a known_hosts file, as the settings list it.
struct KnownHostEntry {
    /// "host", or "host:port" on another port than 22. Lists, patterns and hashed names stand as they are written.
    QString displayHost;
    /// Like "ED25519".
    QString keyTypeBadge;
    /// "unknown" when the key cannot be read.
    QString fingerprint;
    /// Trimmed.
    QByteArray rawLine;
};

/// In the order of the file; none when that cannot be read.
QList<KnownHostEntry> parseKnownHosts(const QString &path);
