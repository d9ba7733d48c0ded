/*
 * Runs at most one key ring at a time for this test program, and keeps its process group and
 * whether it was locked between calls. A locked one is not unlocked but replaced.
 */
#include "support/KeyRing.h"

#include "support/Testing.h"

#include <QProcess>
#include <csignal>

namespace {

// Zero while none runs.
qint64 keyRingGroup = 0;
bool isLocked = false;

bool send(const QStringList &arguments)
{
    QProcess process;
    process.start("dbus-send",
                  QStringList { "--session", "--print-reply", "--dest=org.freedesktop.secrets" } + arguments);
    return process.waitForFinished() && process.exitCode() == 0;
}

}

void KeyRing::use()
{
    [[maybe_unused]] static const auto bus = TestRun::startServer("session-bus");
    if (isLocked)
        stop();
    if (!keyRingGroup)
        keyRingGroup = TestRun::startServer("key-ring").processGroup;
}

void KeyRing::stop()
{
    if (keyRingGroup)
        kill(-pid_t(std::exchange(keyRingGroup, 0)), SIGKILL);
    isLocked = false;
    // Waits until the ping fails, so that no later step still meets the old service on the bus.
    EXPECT_TRUE(eventually([] { return !send({ "/", "org.freedesktop.DBus.Peer.Ping" }); }));
}

void KeyRing::freeze() { kill(-pid_t(keyRingGroup), SIGSTOP); }

void KeyRing::lock()
{
    isLocked = send({ "/org/freedesktop/secrets", "org.freedesktop.Secret.Service.Lock",
                      "array:objpath:/org/freedesktop/secrets/collection/login" });
    EXPECT_TRUE(isLocked);
}
