#include "support/Testing.h"
#include "tabs/UnrunQueries.h"

TEST(UnrunQueries, AreTextsOfAnyConnectionThatNobodyHasRun)
{
    const std::pair<TabPayload, qsizetype> cases[] {
        { SQLPayload { .sqlText = "SELECT 1" }, 1 },
        { SQLPayload { .sqlText = "SELECT 1", .hasRun = true }, 0 },
        { SQLPayload { .sqlText = " \n" }, 0 },
        { MongoQueryPayload { .text = "db.a.find()" }, 1 },
        { MongoQueryPayload { .text = "db.a.find()", .hasRun = true }, 0 },
        { MongoQueryPayload {}, 0 },
        { TablePayload {}, 0 },
    };
    const QUuid shown = QUuid::createUuid(), other = QUuid::createUuid();
    for (int number = 0; const auto &[payload, expected] : cases) {
        TabRegistry registry { .sets = { { shown, { .connectionId = shown } },
                                         { other, { .connectionId = other, .tabs = { { .payload = payload } } } } },
                               .activeConnectionId = shown };
        EXPECT_EQ(unrunQueries(registry).keys(), QList<QUuid>(expected, other)) << ++number;
    }
}
