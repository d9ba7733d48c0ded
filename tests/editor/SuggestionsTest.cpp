#include "EditorTesting.h"
#include "editor/completion/MongoCompletion.h"
#include "editor/completion/SQLSuggestions.h"
#include "support/SQLTestDatabase.h"

namespace {

/// The caret stands at "|", or at the end.
QString suggested(QString text, const SchemaInfo &schema = shopSchema())
{
    const qsizetype caret = text.contains('|') ? text.indexOf('|') : text.size();
    QStringList texts;
    for (const Suggestion &suggestion :
         sqlSuggestions(text.remove('|'), caret, { schema, "shop", DatabaseType::postgresql }))
        texts << (suggestion.kind == SuggestionKind::column ? suggestion.text + '@' + suggestion.detail
                                                            : suggestion.text);
    return texts.join(' ');
}

QString completed(const QString &text)
{
    QStringList tokens;
    for (const MongoCompletion &completion : mongoCompletions(text, { "Films", "actors", "fans" }))
        tokens << completion.token;
    return tokens.join(' ');
}

}

TEST(SQLSuggestions, FollowTheContextOfTheWord)
{
    const std::pair<QString, QString> cases[] = {
        { "", "" },
        { "select ", "" },
        { "sel|ect", "SELECT" },
        { "😀sel", "SELECT" },
        { "SELECT id FROM users WHERE u", "updated_at@users users UPDATE UNION UNIQUE" },
        { "SELECT id FROM users WHERE a = u", "users updated_at@users UPDATE UNION UNIQUE" },
        { "SELECT id FROM users WHERE id = 1 u", "UPDATE UNION UNIQUE" },
        { "SELECT id FROM users ORDER BY name u", "UPDATE UNION UNIQUE" },
        { "SELECT id FROM ord", "ordering.customers orders ordering ORDER" },
        { "SELECT id, na", "nation@ordering.customers name@users" },
        { "SELECT id, na| FROM USERS", "name@users" },
        { "SELECT na| FROM \"users\"", "name@users" },
        { "SELECT id| FROM orders LEFT OUTER JOIN users", "id@orders" },
        { "SELECT id FROM users; SELECT na| FROM orders", "" },
        { "SELECT id FROM users; SELECT na", "name@users" },
        { "SELECT * FROM users, na", "" },
        { "FROM users WHERE f(a, b), up", "updated_at@users UPDATE" },
        { "FROM orders WHERE f(a, us", "users user_id@orders" },
        { "users.", "id@users name@users updated_at@users" },
        { "users .n", "name@users" },
        { "public.", "orders users" },
        { "PUBLIC.Us", "users" },
        { "nosuch.", "" },
        { "SELECT u.n| FROM users u", "name@users" },
        { "FROM users u JOIN ordering.customers AS C ON c.n", "nation@ordering.customers" },
        { "FROM orders o, \"public\".\"users\" u WHERE u.n", "name@users" },
        { "SELECT 1 FROM users x; SELECT x.| FROM orders x; SELECT 1 FROM users x", "id@orders user_id@orders" },
        { "SELECT u.|; SELECT 1 FROM users u", "" },
        { "FROM cust", "ordering.customers" },
        { "FROM public.users JOIN ordering.customers ON ordering.customers.",
          "id@ordering.customers nation@ordering.customers" },
        { "FROM users orders JOIN customers public ON orders.n", "name@users" },
        { "FROM users orders JOIN customers public ON public.n", "nation@ordering.customers" },
        { "FROM users, (SELECT id FROM customers) orders WHERE orders.", "" },
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(suggested(text), expected) << text;
}

using WrittenNames = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(WrittenNames);

TEST_P(WrittenNames, RunAsTheyStand)
{
    const std::map<DatabaseType, std::array<QString, 3>> cases {
        { DatabaseType::postgresql,
          { R"(CREATE SCHEMA person; CREATE TABLE person.orders AS SELECT 1 AS "select";
               CREATE SCHEMA "Sales"; CREATE TABLE "Sales".orders AS SELECT 2 AS "select";
               CREATE TABLE "Sales"."Order Details" AS SELECT 3 AS "select")",
            "SET search_path = person", "\"Sales\".\"Order Details\"=3 \"Sales\".orders=2 orders=1" } },
        { DatabaseType::mysql,
          { "CREATE TABLE orders AS SELECT 1 AS `select`; CREATE TABLE `Order Details` AS SELECT 2 AS `select`",
            "USE information_schema", "shop.`Order Details`=2 shop.orders=1" } },
        { DatabaseType::sqlite,
          { R"(CREATE TABLE orders AS SELECT 1 AS "select"; CREATE TABLE "Order Details" AS SELECT 2 AS "select")",
            "SELECT 1", "\"Order Details\"=2 orders=1" } },
    };
    const auto &[setUp, session, expected] = cases.at(GetParam());
    const SQLTestDatabase database(GetParam(), setUp);
    wait(database.engine->execute(session));
    const CompletionNames names(wait(database.engine->fetchSchema()), "", GetParam());

    QStringList found;
    const auto suggestions = [&names](const QString &start, const QString &end = {}) {
        return sqlSuggestions(start + end, start.size(), names);
    };
    for (const Suggestion &table : suggestions("SELECT 1 FROM order")) {
        if (table.kind != SuggestionKind::table)
            continue;
        const QString column = suggestions("SELECT sel", " FROM " + table.text).value(0).text;
        const QueryResult result = wait(database.engine->execute("SELECT " + column + " FROM " + table.text));
        found << table.text + '=' + result.value(0, 0).description();
    }
    EXPECT_EQ(found.join(' ').replace(database.schema(), "shop"), expected);
}

TEST(SQLSuggestions, KnowViewsLikeTables)
{
    const SchemaInfo schema { { { .name = "app", .views = { tableWith("takings", { "month" }) } } } };
    EXPECT_EQ(suggested("FROM tak", schema), "takings");
    EXPECT_EQ(suggested("SELECT mo| FROM takings", schema), "month@takings");
}

TEST(SQLSuggestions, AreCutToTwentyExceptBehindAQualifier)
{
    SchemaEntry schema { "app", { tableWith("app", { "x" }) } };
    for (int number = 10; number < 40; ++number)
        schema.tables << tableWith("t" + QString::number(number), {});
    EXPECT_EQ(suggested("from t", { { schema } }).split(' ').size(), 20);
    EXPECT_EQ(suggested("app.t", { { schema } }).split(' ').size(), 30);
    EXPECT_EQ(suggested("app.x", { { schema } }), "x@app") << "the table, when nothing in the schema matches";
}

TEST(MongoCompletions, FollowWhatStandsBeforeTheWord)
{
    const std::pair<QString, QString> cases[] = {
        { "", "" },
        { "{ $gr", "$group $graphLookup" },
        { "db.", "" },
        { "db.f", "Films fans" },
        { "DB.f", "find findOne" },
        { "db.films.fi", "find findOne" },
        { "db.films.in", "find findOne distinct getIndexes explain" },
        { "db.films.find().so", "ISODate" },
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(completed(text), expected) << text;
    EXPECT_EQ(completed("$").split(' ').size(), 51);
}

TEST(MongoCompletions, NameTheVersionThatAnOldServerLacks)
{
    const MongoCompletion lookup = mongoCompletions(u"$look", {}).first();
    const MongoCapabilities old { MongoServerVersion { 3, 4, 2 } };
    EXPECT_EQ(lookup.summaryFor(old), "Left-outer join  ·  MongoDB 3.6+");
    EXPECT_TRUE(mongoCompletions(u"$facet", {}).first().isSupportedBy(old));
    EXPECT_TRUE(lookup.isSupportedBy(MongoCapabilities { MongoServerVersion { 3, 6, 0 } }));
    EXPECT_TRUE(lookup.isSupportedBy(MongoCapabilities()));
}
