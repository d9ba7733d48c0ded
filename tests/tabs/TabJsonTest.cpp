/*
 * Pins down the JSON form in which tabs, their kinds and their payloads are written and read.
 * Values are written to bytes, parsed again and compared both with fixed texts and with the value
 * they came from. Other tests feed in hand-written texts to show which deviations are tolerated
 * and which must throw. Comparing parsed values instead of bytes makes spacing irrelevant.
 */
#include "support/Testing.h"
#include "tabs/TabModel.h"

namespace {

const QUuid someId("0a1b2c3d-0000-4000-8000-00000000000f");

// Puts a quoted identifier where the text has the bare word UUID, which is not valid JSON by
// itself. The letters are capitals although someId is given in lower case, so the tests also
// require identifiers to be written in capitals.
Json stored(QByteArray text) { return parseJson(text.replace("UUID", R"("0A1B2C3D-0000-4000-8000-00000000000F")")); }

}

TEST(TabJson, WritesAndReadsEveryKindWithItsDefaults)
{
    // A tab built from its kind alone must derive the title and payload listed here. The pairs are
    // not all alike: a schema map has the payload of a diagram, a notebook carries its identifier
    // in both places, and a terminal keeps its session in the kind only.
    const struct {
        TabKind kind;
        const char *title;
        const char *kindJson;
        const char *payloadJson;
    } cases[] = {
        { TabKind::sql(), "Untitled", R"({"sql":{}})",
          R"({"sql":{"_0":{"sqlText":"","cursorOffset":0,"scrollY":0}}})" },
        { TabKind::table({ "public", "users" }), "users", R"({"table":{"_0":{"schema":"public","name":"users"}}})",
          R"({"table":{"_0":{"filters":[],"scrollY":0}}})" },
        { TabKind::collection({ "shop", "carts" }), "carts",
          R"({"collection":{"_0":{"database":"shop","name":"carts"}}})", R"({"collection":{}})" },
        { TabKind::mongoQuery(), "Mongo Query", R"({"mongoQuery":{}})",
          R"({"mongoQuery":{"_0":{"text":"","cursorOffset":0,"scrollY":0,"currentDatabase":""}}})" },
        { TabKind::notebook(someId), "Notebook", R"({"notebook":{"_0":UUID}})",
          R"({"notebook":{"_0":{"notebookId":UUID}}})" },
        { TabKind::erd(), "ERD", R"({"erd":{}})", R"({"erd":{}})" },
        { TabKind::schemaMap(), "Schema Map", R"({"schemaMap":{}})", R"({"erd":{}})" },
        { TabKind::drift(), "Drift", R"({"drift":{}})", R"({"drift":{}})" },
        { TabKind::queryPlan(), "Query Plan", R"({"queryPlan":{}})", R"({"queryPlan":{"_0":{}}})" },
        { TabKind::terminal(someId), "Terminal", R"({"terminal":{"sessionID":UUID}})", R"({"terminal":{}})" },
        { TabKind::ormExport(), "ORM Export", R"({"ormExport":{}})",
          R"({"ormExport":{"_0":{"mode":"greenfield","ormName":"Prisma","schemaScope":[]}}})" },
    };
    for (const auto &[kind, title, kindJson, payloadJson] : cases) {
        const TabModel tab { .connectionId = someId, .kind = kind };
        const Json json = parseJson(jsonBytes(tab));
        EXPECT_EQ(tab.title, title);
        EXPECT_EQ(json["kind"], stored(kindJson));
        EXPECT_EQ(json["payload"], stored(payloadJson));
        // Compares the whole tab, so members that have no expected text above must survive the
        // trip as well.
        EXPECT_TRUE(json.get<TabModel>() == tab) << title;
    }
}

TEST(TabJson, KeepsEveryFieldOfAPayload)
{
    // The values differ from the defaults, so a field lost on the way shows up as a difference.
    // The first text holds characters that are easily damaged: a no-break space, an emoji, a quote
    // and a line break. The empty initialFilter must not come back as an absent one.
    const QList<TabPayload> payloads {
        SQLPayload { "select '\u00a0😀\"\n'", 7, 1.5 },
        TablePayload { "id", SortOrder::descending, { "a", "b" }, 50, 2.5, "id = 1" },
        TablePayload { .initialFilter = "" },
        MongoQueryPayload { "db.a.find()", 3, 4, "shop" },
        NotebookPayload { someId, "/tmp/report" },
        QueryPlanPayload { "select 1" },
        ORMExportPayload { ORMExportPayload::Mode::migration, "Other", "/root", "/out", { "public", "audit" } },
    };
    for (const TabPayload &payload : payloads)
        EXPECT_TRUE(parseJson(jsonBytes(payload)).get<TabPayload>() == payload) << Json(payload);
}

TEST(TabJson, IgnoresWhatItDoesNotKnow)
{
    EXPECT_TRUE(stored(R"({"erd":{"x":1},"color":"red"})").get<TabKind>() == TabKind::erd());
    // Unknown members are skipped both beside the known key and inside its value, and a null
    // sortColumn reads as absent.
    EXPECT_TRUE(
        stored(R"({"table":{"_0":{"filters":[],"scrollY":0,"sortColumn":null,"x":1}},"note":1})").get<TabPayload>()
        == TabPayload(TablePayload {}));
}

TEST(TabJson, RefusesWhatIsIncompleteOrOfAnotherType)
{
    // Exactly one known key is required. An unknown key does not count: "color" alone is as bad as
    // an empty object, although beside "erd" it does no harm. Keys are case-sensitive, so "Sql" is
    // unknown too.
    for (const char *text : { "{}", R"({"color":"red"})", R"({"drift":{},"erd":{}})", R"({"Sql":{}})" }) {
        EXPECT_EQ(failureOf([&] { stored(text).get<TabKind>(); }), "Invalid number of keys found, expected one.");
        EXPECT_EQ(failureOf([&] { stored(text).get<TabPayload>(); }), "Invalid number of keys found, expected one.");
    }
    // Here the key is mostly right but its content is not: a missing schema, a session under "_0"
    // instead of "sessionID", or text that is no identifier.
    for (const char *text :
         { R"("sql")", R"({"sql":[]})", R"({"sql":null})", R"({"table":{}})", R"({"table":{"_0":{"name":"users"}}})",
           R"({"terminal":{"_0":UUID}})", R"({"notebook":{"_0":"1234"}})" })
        EXPECT_ANY_THROW(stored(text).get<TabKind>()) << text;
    // The first text is a valid kind but not a valid payload, which needs the content under "_0".
    // The offset 1e300 is a number but fits no integer, so it must be refused rather than
    // converted.
    for (const char *text : {
             R"({"sql":{}})",
             R"({"collection":true})",
             R"({"queryPlan":{"_0":1}})",
             R"({"sql":{"_0":{"sqlText":"","cursorOffset":"0","scrollY":0}}})",
             R"({"sql":{"_0":{"sqlText":"","cursorOffset":1e300,"scrollY":0}}})",
             R"({"table":{"_0":{"scrollY":0}}})",
             R"({"table":{"_0":{"filters":"a","scrollY":0}}})",
             R"({"table":{"_0":{"filters":[],"scrollY":0,"sortOrder":"DESC"}}})",
             R"({"ormExport":{"_0":{"mode":"Greenfield","ormName":"","schemaScope":[]}}})",
         })
        EXPECT_ANY_THROW(stored(text).get<TabPayload>()) << text;

    const Json tab = TabModel {};
    // Stops if a default tab does not write all nine members, because the loop can only try
    // leaving out those present.
    ASSERT_EQ(tab.size(), 9u);
    for (const auto &member : tab.items()) {
        // A fresh copy each time leaves exactly one member out and keeps the iterated object
        // unchanged.
        Json incomplete = tab;
        incomplete.erase(member.key());
        EXPECT_ANY_THROW(incomplete.get<TabModel>()) << member.key();
    }
}
