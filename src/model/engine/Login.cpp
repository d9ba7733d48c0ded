#include "model/engine/Login.h"

#include <QRegularExpression>
#include <openssl/crypto.h>

/// At exit libcrypto would take away what a login is still computing with. The very first call decides.
[[maybe_unused]] static const int keepsLibrary = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

bool asksForEndlessHashing(const QByteArray &challenge)
{
    static const QRegularExpression rounds(",i=(\\d+)");
    constexpr double most = 2'000'000; // take two seconds
    return rounds.match(QString::fromLatin1(challenge)).captured(1).toDouble() > most;
}
