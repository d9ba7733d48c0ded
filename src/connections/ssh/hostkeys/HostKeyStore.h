#pragma once

#include "connections/ssh/hostkeys/HostKey.h"

#include <QList>

/// The keys that the user trusts, in OpenSSH's known_hosts format: in the program's own file, and in
/// ~/.ssh/known_hosts, which is only read. For the main thread.
namespace HostKeyStore {

inline constexpr quint16 defaultPort = 22;

QString appKnownHostsPath();
QString userKnownHostsPath();

/// How the files name a server: "host" on port 22, else "[host]:port".
QString hostText(const QString &host, quint16 port);

/// What either file lists under exactly this name, plain or hashed.
QList<HostKey> knownKeys(const QString &hostText);

/// Whether either file marks the key as revoked, for whichever host: someone else may hold it.
bool isRevoked(const HostKey &key);

/// Adds the key to the program's file, and with it the user's own entries. A failure is only logged.
void saveHostKey(const QString &hostText, const HostKey &key);

// These two change the program's file only, and throw FileError.
/// Takes out every line that, trimmed, is one of these. All others stay as they are.
void removeLines(const QByteArrayList &trimmedLines);
void removeAllHosts();

}
