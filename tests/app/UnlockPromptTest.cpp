#include "platform/Keychain.h"
#include "support/KeyRing.h"
#include "support/Testing.h"

#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusVirtualObject>
#include <linux/close_range.h>
#include <unistd.h>

namespace {

/// The desktop's dialog for passwords, before a user who has gone away.
class SilentPrompter : public QDBusVirtualObject {
public:
    QString introspect(const QString &) const override { return {}; }
    bool handleMessage(const QDBusMessage &, const QDBusConnection &) override { return isAsked = true; }

    bool isAsked = false;
};

[[noreturn]] void endAfterTheKeyRingCrashed()
{
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC); // else the servers hold the pipe on which the test waits
    KeyRing::use();
    wait(keychainSave("secret", "account"));
    SilentPrompter prompter;
    // Qt may have opened the shared connection before this bus was there.
    QDBusConnection bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "prompter");
    bus.registerVirtualObject("/org/gnome/keyring/Prompter", &prompter);
    if (!bus.registerService("org.gnome.keyring.SystemPrompter"))
        qFatal("The prompter's name is taken");
    KeyRing::lock();
    const auto secret = keychainRead("account");
    if (!eventually([&prompter] { return prompter.isAsked; }) || secret.isFinished())
        qFatal("Nobody was asked to unlock the key ring");
    KeyRing::stop(); // libsecret then waits for ever
    std::quick_exit(0);
}

}

TEST(UnlockPrompt, LetsTheProgramEndAlsoAfterTheKeyRingCrashed)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(endAfterTheKeyRingCrashed(), testing::ExitedWithCode(0), "");
}
