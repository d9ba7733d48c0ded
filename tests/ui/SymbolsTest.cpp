#include "ui/look/Symbols.h"

#include "support/Testing.h"

TEST(Symbols, AnUnknownNameFailsTheTestThatUsesIt)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_FALSE(symbol("play.fill").pixmap(16).isNull());
    EXPECT_DEATH(symbol("no.such.symbol"), "no.such.symbol");
}
