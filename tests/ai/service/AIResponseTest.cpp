#include "ai/service/AIResponse.h"
#include "ai/service/StatementSafety.h"
#include "support/Testing.h"

namespace {

using enum DatabaseType;

AIResponse parse(const QString &text, DatabaseType type = postgresql)
{
    return AIResponse::parse(text, AIRequest::RequestType::textToSQL, type);
}

TEST(AIResponse, GivesTheSQLOfAnAnswer)
{
    const std::tuple<QString, DatabaseType, QString> cases[] {
        { " ```sql\nSELECT 1\n```\n", postgresql, "SELECT 1" },
        { "```mongodb\ndb.t.find()\n```", mongodb, "db.t.find()" },
        { "Here:\n```\nSELECT 1\n```", postgresql, "Here:\n\nSELECT 1" },
        { "SELECT interval 7 days, INTERVAL 1 DAY, INTERVAL 01 week", postgresql,
          "SELECT INTERVAL '7 days', INTERVAL '1 day', INTERVAL '01 weeks'" },
        { "SELECT 'interval 7 days', \"interval 1 day\" -- interval 2 days", postgresql,
          "SELECT 'interval 7 days', \"interval 1 day\" -- interval 2 days" },
        { "SELECT INTERVAL 7 DAY", mysql, "SELECT INTERVAL 7 DAY" },
    };
    for (const auto &[text, type, sql] : cases)
        EXPECT_EQ(parse(text, type).generatedSQL, sql);
    EXPECT_EQ(AIResponse::parse("SELECT picks rows.", AIRequest::RequestType::explainQuery, mysql).generatedSQL,
              std::nullopt);
}

TEST(AIResponse, HasAChartWhenItHoldsASoundChartObject)
{
    const auto object = [](const QString &chart) {
        return R"({"sql":" SELECT interval 2 day ","more":1,"chart":{"xColumn":" x ",)" + chart + "}}";
    };
    const QString plain = object(R"("type":"pie","yColumn":"y","title":" ")");
    EXPECT_EQ(parse(plain).generatedSQL, "SELECT INTERVAL '2 days'");
    const AIChartSpec pie { ChartType::pie, {}, "x", "y" };
    const QString longest = QString("e\u0301").repeated(120);
    const std::pair<QString, std::optional<AIChartSpec>> cases[] {
        { plain, pie },
        { "```JSON\n" + plain + "\n```\n", pie },
        { object(R"("type":"bar","yColumn":"y","title":")" + longest + '"'),
          AIChartSpec { ChartType::bar, longest, "x", "y" } },
        { object(R"("type":"bar","yColumn":"y","title":"!)" + longest + '"'), {} },
        { object(R"("type":"radar","yColumn":"y")"), {} },
        { object(R"("type":"bar","yColumn":" ")"), {} },
        { "Here: " + plain, pie },
        { "Here {it} is:\n\n```json\n" + plain + "\n```\nEnjoy {it}.", pie },
        { "Here: " + plain.chopped(1), {} },
    };
    for (const auto &[text, chart] : cases)
        EXPECT_TRUE(parse(text).chart == chart) << text;
}

TEST(AIResponse, ShowsNothingOfAChartObjectWhileItGrows)
{
    const std::pair<QString, QString> cases[] {
        { " {", "" },
        { "Here:\n```json", "Here:" },
        { "Here:\n```json\n{\n \"sq", "Here:" },
        { "Here: {\"chart\": {\"type\": \"bar\"}, ", "Here:" },
        { "Here:\n```\n{\"sql\": \"SELECT 1\"}\n```\nEnjoy.", "Here:\n\nEnjoy." },
        { "Use {x} or {\"a\": 1} in db.t.find({", "Use {x} or {\"a\": 1} in db.t.find({" },
    };
    for (const auto &[text, shown] : cases)
        EXPECT_EQ(AIChartEnvelope::textBeside(text), shown) << text;
}

TEST(AIResponse, IsSQLWhenItBeginsAndEndsLikeAStatement)
{
    const std::pair<DatabaseType, QStringList> statements[] {
        { postgresql,
          { "-- all\nselect 1", "SHOW server_version", "VALUES (1), (2);", "((SELECT 1) UNION SELECT 2)", "CALL tidy()",
            "DO $$ BEGIN PERFORM 1; END $$;", "BEGIN;\nDELETE FROM t;\nCOMMIT;", "COMMENT ON TABLE t IS 'its'" } },
        { mysql, { "SHOW TABLES", "DESCRIBE fruit", "SELECT * FROM t WHERE a = ?" } },
        { sqlite, { "PRAGMA table_info(fruit)" } },
    };
    for (const auto &[dialect, texts] : statements) {
        for (const QString &text : texts)
            EXPECT_TRUE(looksLikeSQL(text, dialect)) << text;
    }
    for (const char *text :
         { "", "Show me the table.", "Describe what you need!", "With which table?", "(I mean the rows)",
           "Do this:\nSELECT 1;", "Begin with\nSELECT 1;", "Selected rows", "Update the statistics:" })
        EXPECT_FALSE(looksLikeSQL(text, postgresql)) << text;
}

TEST(StatementSafety, IsThatOfTheWorstStatement)
{
    using enum StatementSafety;
    const std::tuple<QString, DatabaseType, StatementSafety> cases[] {
        { " ", postgresql, safe },
        { "SELECT 1; DO $$BEGIN END$$", postgresql, unclear },
        { "GRANT ALL ON t TO u", mysql, unclear },
        { "SELECT own_function(1)", postgresql, unclear },
        { "SELECT * FROM t FOR UPDATE", postgresql, unclear },
        { "EXPLAIN DELETE FROM t", postgresql, unclear },
        { "EXPLAIN (ANALYZE) DELETE FROM t", postgresql, moderate },
        { "SELECT * INTO copy FROM t", postgresql, dangerous },
        { "COPY t FROM '/f'", postgresql, moderate },
        { "SELECT 1 /*! ; DROP TABLE t */", mysql, dangerous },
        { "SELECT 'x; DROP TABLE t' -- ; DELETE", postgresql, safe },
        { "WITH a AS (SELECT 1) SELECT * FROM a", postgresql, safe },
        { "update t set a = 1", sqlite, moderate },
        { "WITH a AS (DELETE FROM t RETURNING *) SELECT * FROM a", postgresql, moderate },
        { "-- tidy up\n/* now */ drop table t", postgresql, dangerous },
        { "SELECT 1; TRUNCATE t; DELETE FROM t", mysql, dangerous },
        { "/*!50000 DROP TABLE t */", mysql, dangerous },
        { "db.users.find({})", mongodb, safe },
        { "db.users.find({ _id: ObjectId('5') }).sort({ a: 1 })", mongodb, safe },
        { "db.users.aggregate([{ $group: { _id: { $mergeObjects: ['$a', '$outer'] } } }])", mongodb, safe },
        { "db.users.aggregate([{ $out: 'gone' }])", mongodb, moderate },
        { "db.users.aggregate([{ '$merge': { into: 'gone' } }])", mongodb, moderate },
        { R"(db.users.aggregate([{ "\u0024out": "gone" }]))", mongodb, unclear },
        { "db.runCommand({ shutdown: 1 })", mongodb, unclear },
        { "db.users.find().forEach(tidy)", mongodb, unclear },
        { "db.users.findOneAndDelete({})", mongodb, moderate },
        { "db.users.bulkWrite([])", mongodb, moderate },
        { "db.a.insertOne({}); db.dropDatabase()", mongodb, dangerous },
    };
    for (const auto &[text, dialect, safety] : cases)
        EXPECT_EQ(classifyStatement(text, dialect), safety) << text;
}

}
