#include "platform/Keychain.h"
#include "platform/waiting/SerialQueue.h"
#include "support/KeyRing.h"
#include "support/Testing.h"

namespace {

TEST(Keychain, KeepsOneSecretForEachAccount)
{
    KeyRing::use();
    for (const char *account : { "cloud.1.tokens", "cloud.1.password", "cloud.2.tokens" })
        wait(keychainSave("old", account));
    wait(keychainSave("nëw 🔑", "cloud.2.tokens"));
    EXPECT_EQ(wait(keychainRead("cloud.2.tokens")), "nëw 🔑");
    EXPECT_TRUE(wait(keychainContains("cloud.1.tokens")));

    wait(keychainDeleteAll("cloud.1."));
    EXPECT_EQ(wait(keychainRead("cloud.1.password")), std::nullopt);
    EXPECT_FALSE(wait(keychainContains("cloud.1.tokens")));
    EXPECT_TRUE(wait(keychainContains("cloud.2.tokens")));

    wait(keychainDelete("cloud.2.tokens"));
    wait(keychainDelete("cloud.2.tokens"));
    EXPECT_EQ(wait(keychainRead("cloud.2.tokens")), std::nullopt);
}

TEST(Keychain, RefusesAloudWithoutAnOpenKeyRing)
{
    for (const auto close : { KeyRing::lock, KeyRing::stop }) {
        KeyRing::use();
        wait(keychainSave("secret", "account"));
        close();
        EXPECT_EQ(wait(keychainRead("account")), std::nullopt);
        EXPECT_THROW(wait(keychainSave("other", "account")), KeychainError);
        EXPECT_THROW(wait(keychainDeleteAll("acc")), KeychainError);
    }
}

TEST(Keychain, IsUnlockedForOthersOnlyWithTheUsersLeave)
{
    KeyRing::use();
    QStringList asked;
    setUnlockPrompt([&asked](const Asker &asker) {
        asked << asker.request;
        return QtFuture::makeReadyFuture(asked.size() > 1);
    });
    const Asker agent { "An agent asks." };
    EXPECT_TRUE(wait(mayUseKeyRing(agent)));
    KeyRing::lock();
    EXPECT_TRUE(wait(mayUseKeyRing({})));
    EXPECT_EQ(asked, QStringList());
    EXPECT_FALSE(wait(mayUseKeyRing(agent)));
    EXPECT_TRUE(wait(mayUseKeyRing(agent)));
    EXPECT_EQ(asked.size(), 2);
    setUnlockPrompt({});
}

}
