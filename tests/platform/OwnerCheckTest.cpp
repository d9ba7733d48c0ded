#include "platform/OwnerCheck.h"
#include "platform/SerialQueue.h"
#include "support/Testing.h"

TEST(OwnerCheck, PassesOnlyTheOwnerAndThenDoesNotAskAgain)
{
    const auto passes = [](const QString &reason) { return wait(authenticateDeviceOwner(reason)); };
    EXPECT_FALSE(passes("Without a prompt"));

    QStringList asked;
    setOwnerPrompt([&asked](const QString &reason) {
        asked << reason;
        return runInBackground([isSecondTry = asked.size() > 1] { return isSecondTry; });
    });
    EXPECT_FALSE(passes("First"));
    EXPECT_TRUE(passes("Second"));
    EXPECT_TRUE(passes("A moment later"));
    EXPECT_EQ(asked, (QStringList { "First", "Second" }));
    setOwnerPrompt({});
}
