#include "model/engine/Login.h"

#include <map>
#include <openssl/crypto.h>

using namespace std::chrono_literals;

/// At exit libcrypto would take away what a login is still computing with. The very first call decides.
[[maybe_unused]] static const int keepsLibrary = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

static std::mutex mutex;
static std::map<QUuid, AbandonableCall> loginsLeft;

void requireNoLoginLeft(const QUuid &connection)
{
    const std::lock_guard lock(mutex);
    std::erase_if(loginsLeft, [](const auto &entry) { return !entry.second.busyTime(); });
    // Others only wait, as for a name server.
    constexpr auto leastComputation = 200ms;
    const auto left = loginsLeft.find(connection);
    if (left != loginsLeft.end() && left->second.busyTime() > leastComputation) {
        throw DatabaseError::connectionFailed("The server has asked for a login key that takes very long to compute, "
                                              "and the last attempt's is still being "
                                              "computed. Try again later, or restart Brindle.");
    }
}

void leaveLogin(const QUuid &connection, const AbandonableCall &login)
{
    login.yieldToOthers();
    const std::lock_guard lock(mutex);
    loginsLeft.insert_or_assign(connection, login);
}
