#include "bridge/tools/AgentWrites.h"

#include "platform/UUID.h"
#include "support/Testing.h"

using testing::HasSubstr;

namespace {

/// An agent that writes to whatever connection the window has open.
struct AgentBesideUser : testing::Test {
    struct Attempt {
        ToolCall call;
        std::optional<ToolWarning> warning;
    };

    AgentBesideUser() { writes.showWindow(shop); }

    /// That the agent does not know the outcome of yet.
    Attempt begin(const QString &sql)
    {
        Attempt attempt { writes.received({ { "execute_query", { { "sql", { sql } } } } }) };
        try {
            writes.checkInWindow(attempt.call, {});
        } catch (const ToolWarning &warning) {
            attempt.warning = warning;
        }
        return attempt;
    }

    /// Empty when it may run.
    std::string write(const QString &sql)
    {
        const Attempt attempt = begin(sql);
        if (attempt.warning)
            writes.noteAnswer(attempt.call, *attempt.warning);
        return attempt.warning ? attempt.warning->message().toStdString() : "";
    }

    const Connection shop { .id = QUuid::createUuid(), .name = "Shop", .host = "one" };
    const Connection production { .id = QUuid::createUuid(), .name = "Production", .host = "two" };
    AgentWrites writes;
};

}

TEST_F(AgentBesideUser, ConfirmsAWriteOnceTheUserHasTurnedToAnotherConnection)
{
    EXPECT_EQ(write("a"), "");
    writes.showWindow(production);
    EXPECT_THAT(write("a"), HasSubstr("“Production” (two"));
    EXPECT_THAT(write("b"), HasSubstr("“Production”"));
    EXPECT_EQ(write("b"), "");
    EXPECT_EQ(write("c"), "");

    writes.showWindow(shop);
    writes.showWindow(production);
    EXPECT_THAT(write("a"), HasSubstr("“Production”")) << "its warning was of another time";
    writes.showWindow(shop);
    EXPECT_THAT(write("a"), HasSubstr("“Shop”"));
    EXPECT_EQ(write("a"), "");
}

TEST_F(AgentBesideUser, ConfirmsAWriteOnceBareNamesLeadToOtherTables)
{
    writes.showWindow(shop, { "test" });
    EXPECT_EQ(write("a"), "");
    writes.showWindow(shop, {}); // one without tables
    EXPECT_EQ(write("a"), "");
    writes.showWindow(shop, { "live" });
    EXPECT_THAT(write("a"), HasSubstr("schema live"));
    EXPECT_EQ(write("a"), "");
}

TEST_F(AgentBesideUser, DoesNotConfirmWithACallThatItMadeBeforeItKnew)
{
    writes.showWindow(production);
    const Attempt first = begin("a"), second = begin("a");
    ASSERT_TRUE(first.warning && second.warning);
    writes.noteAnswer(first.call, *first.warning);
    writes.showWindow(shop);
    writes.noteAnswer(second.call, *second.warning);
    EXPECT_THAT(write("a"), HasSubstr("“Shop”"));
}

TEST(AgentsInOneSession, RunNothingThatTheySentBeforeTheyKnewWhatAnotherHasSet)
{
    const QUuid connection = QUuid::createUuid();
    const ToolCall call { { "execute_query", { { "connection_id", { uuidText(connection) } } } } };
    AgentWrites one, other;
    int state = 0;
    const auto mayRun = [&] {
        try {
            other.checkIsSameSession(connection, state, false);
            return true;
        } catch (const ToolWarning &warning) {
            other.noteAnswer(call, warning);
            return false;
        }
    };
    for (int round = 0; round < 2; ++round) {
        one.checkIsSameSession(connection, state, true);
        other.received(call);
        other.received(call);
        EXPECT_FALSE(mayRun());
        EXPECT_FALSE(mayRun()) << "it was on its way when the first was refused";
        other.received(call);
        EXPECT_TRUE(mayRun());
    }
}
