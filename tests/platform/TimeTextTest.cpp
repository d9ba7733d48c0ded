#include "platform/text/TimeText.h"

#include "support/Testing.h"

using namespace std::chrono_literals;

TEST(TimeText, WritesADurationInTheUnitThatSuitsIt)
{
    for (const auto &[seconds, text] :
         { std::pair { 0.0, "0 ms" }, { 0.999, "999 ms" }, { 0.9996, "1.00 s" }, { 61.234, "61.23 s" } })
        EXPECT_EQ(durationText(seconds), text);
}

TEST(TimeText, SaysHowLongAgo)
{
    const struct {
        std::chrono::seconds ago;
        const char *abbreviated;
        const char *named;
    } cases[] = {
        { 0s, "now", "now" },
        { 59s, "59 sec. ago", "59 seconds ago" },
        { 179min, "2 hr. ago", "2 hours ago" },
        { 25h, "1 day ago", "yesterday" },
        { 800 * 24h, "2 yr. ago", "2 years ago" },
        { -5min, "in 5 min.", "in 5 minutes" },
    };
    const Timestamp now = currentTimestamp();
    for (const auto &[ago, abbreviated, named] : cases) {
        EXPECT_EQ(relativeTimeText(now - ago, RelativeStyle::abbreviated, now), abbreviated);
        EXPECT_EQ(relativeTimeText(now - ago, RelativeStyle::named, now), named);
    }
}
