#include "platform/OwnerCheck.h"
#include "platform/waiting/SerialQueue.h"
#include "support/Testing.h"

TEST(OwnerCheck, PassesOnlyTheOwnerAndThenDoesNotAskAgain)
{
    const auto passes = [](const QString &reason) { return wait(authenticateDeviceOwner(reason)); };
    EXPECT_FALSE(passes("Without a prompt"));

    QStringList asked;
    setOwnerPrompt([&asked](const QString &reason, const Asker &) {
        asked << reason;
        return runInBackground([isSecondTry = asked.size() > 1] { return isSecondTry; });
    });
    EXPECT_FALSE(passes("First"));
    EXPECT_TRUE(passes("Second"));
    EXPECT_TRUE(passes("A moment later"));
    const Asker agent { "An agent asks." };
    EXPECT_TRUE(wait(authenticateDeviceOwner("For another", agent)));
    EXPECT_EQ(asked, (QStringList { "First", "Second", "For another" }));
    setOwnerPrompt({});
}
