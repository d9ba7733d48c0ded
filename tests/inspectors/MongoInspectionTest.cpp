/*
 * Checks that what the inspectors show for MongoDB agrees with what the shell parser and the
 * engine accept. The first two tests render stored values as shell literals, paste these into a
 * query and expect the matching document back. The last one runs an explain reply through the
 * engine into the plan view. The server comes from the fixture, and the documents or replies must
 * be set up before the query runs.
 */
#include "engines/mongo/MongoEngineFixture.h"
#include "engines/mongo/shell/MongoExtendedJSON.h"
#include "inspectors/json/JSONExtendedRenderer.h"
#include "inspectors/plan/QueryPlanViewController.h"
#include "support/Widgets.h"

#include <QTreeWidget>

using MongoInspection = MongoEngineFixture;

TEST_F(MongoInspection, ALiteralPastedIntoAQueryFindsItsDocument)
{
    const QStringList literals { R"(ObjectId("507f1f77bcf86cd799439011"))",
                                 R"(ISODate("2024-05-01T12:30:00.123Z"))",
                                 R"(ISODate("1960-05-01T12:30:00.000Z"))",
                                 "42",
                                 "0.25",
                                 R"(NumberDecimal("1.10"))" };
    for (const QString &literal : literals)
        server.insert("things",
                      MongoExtendedJSON::convertShellLiterals(QString("[{nested: {value: %1}}]").arg(literal)));
    const QueryResult stored = run("db.things.find({})");
    ASSERT_EQ(stored.rowCount, literals.size());
    for (qsizetype row = 0; row < stored.rowCount; ++row) {
        // The value sits in a nested document so that the renderer is handed an object rather than
        // a bare value.
        const DatabaseValue cell = stored.value(row, stored.columnIndex("nested").value());
        const QString shown = JSONExtendedRenderer::render(cell.asText(), true).text;
        EXPECT_EQ(shown, "{\n  \"value\": " + literals[row] + "\n}");
        const QueryResult found = run("db.things.find({nested: " + shown + "})");
        ASSERT_EQ(found.rowCount, 1) << shown;
        // One match could still be the wrong document, so the row is compared as well.
        EXPECT_EQ(found.rows->values(0), stored.rows->values(row));
    }
}

// The test server does not give these two back as they were stored.
TEST_F(MongoInspection, ALongAndARegularExpressionFindTheirDocuments)
{
    // 5000000000 does not fit 32 bits. The expression must match "A/B" by ignoring case but not
    // "ab", and its slash has to be escaped inside the literal.
    server.insert("things", R"([{"value": 5000000000}, {"value": "A/B"}, {"value": "ab"}])");
    for (const QString stored :
         { R"({"$numberLong": "5000000000"})", R"({"$regularExpression": {"pattern": "^a/b", "options": "i"}})" })
        EXPECT_EQ(run("db.things.find({value: " + JSONExtendedRenderer::render(stored, true).text + "})").rowCount, 1)
            << stored;
}

TEST_F(MongoInspection, APlanShowsAsATree)
{
    // A prepared answer to the explain command, so the plan does not depend on the documents in
    // the server.
    server.setReply("explain", R"({"ok": 1,
        "queryPlanner": {"namespace": "shop.things", "winningPlan": {"stage": "COLLSCAN"}},
        "executionStats": {"executionStages": {"stage": "COLLSCAN", "nReturned": 1, "docsExamined": 1200}}})");
    QueryPlanViewController view(DatabaseType::mongodb);
    view.setPlan(wait(engine->explain(MongoShellParser::parse("db.things.find({size: 1})"), MongoServer::databaseName,
                                      ExplainVerbosity::executionStats)));
    showAndActivate(&view, 900, 480);
    EXPECT_TRUE(view.findChild<QTreeWidget *>()->isVisible());
    savePictures(&view, "plan-mongodb");
}
