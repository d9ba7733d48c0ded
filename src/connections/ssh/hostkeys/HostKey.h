#pragma once

#include <QByteArray>
#include <QCryptographicHash>
#include <QString>

/// The public key by which an SSH server proves who it is.
struct HostKey {
    /// Like "ssh-ed25519".
    QString type;
    QByteArray blob;

    /// In the form that OpenSSH prints.
    QString fingerprint() const
    {
        const QByteArray digest = QCryptographicHash::hash(blob, QCryptographicHash::Sha256);
        return "SHA256:" + QString::fromLatin1(digest.toBase64(QByteArray::OmitTrailingEquals));
    }

    bool operator==(const HostKey &) const = default;
};
