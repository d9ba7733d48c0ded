#include "drift/check/rails/RailsSchemaParser.h"

#include "ProjectFolder.h"
#include "StoredProject.h"
#include "drift/check/compare/DriftComparator.h"

namespace {

using enum DatabaseType;

ORMSchemaInfo parsed(const QString &root)
{
    const RailsSchemaParser parser;
    return wait(parser.parse({ .root = root }));
}

}

using RailsDrift = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(RailsDrift);

TEST_P(RailsDrift, IsNoneWhenMigratedAndThenExactlyEachChange)
{
    const StoredProject project("Rails", "rails", GetParam(), rawValue(GetParam()) + "_schema.rb");
    project.expectNoDrift();
    project.expectEach({
        { "CREATE TABLE notes (a integer)", { "notes table notes missingInCode" } },
        { "ALTER TABLE badges DROP COLUMN token; ALTER TABLE badges ADD token varchar(36)", {}, { mysql, sqlite } },
        { "CREATE TABLE texts_old (a integer)", { "texts_old table texts_old missingInCode" }, { sqlite } },
        { "DROP TABLE texts", { "texts table texts missingInDB" }, { sqlite } },
        { "DROP TABLE people_products", { "people_products table people_products missingInDB" } },
        { "ALTER TABLE people DROP COLUMN gender", { "people column gender missingInDB" } },
        { "ALTER TABLE stocks ADD id integer", { "stocks column id missingInCode" } },
        { "ALTER TABLE people DROP COLUMN age; ALTER TABLE people ADD age smallint DEFAULT 1",
          { "people column age default" } },
        { "ALTER TABLE people DROP COLUMN admin; ALTER TABLE people ADD admin boolean DEFAULT false",
          { "people column admin nullable" } },
        { "ALTER TABLE people DROP COLUMN name; ALTER TABLE people ADD name date", { "people column name type" } },
        { "CREATE UNIQUE INDEX extra ON categories (name)", { "categories index name missingInCode" } },
        { "DROP INDEX index_people_on_email", { "people index email missingInDB" }, { postgresql, sqlite } },
        { "DROP INDEX index_people_on_email ON people", { "people index email missingInDB" }, { mysql } },
        { "DROP INDEX by_lower_title", { "products index lower((title)::text), price missingInDB" }, { postgresql } },
        { "ALTER TABLE events ALTER marks SET DEFAULT '{1,3}'", { "events column marks default" }, { postgresql } },
        { "ALTER TABLE products DROP CONSTRAINT fk_rails_fed6d7ff96",
          { "products foreignKey status_id missingInDB" },
          { postgresql, mysql } },
    });
}

TEST(RailsSchemaParser, ReadsTheFormsOfNewerDumps)
{
    const ORMSchemaInfo schema = parsed(projectFolder({ { "db/schema.rb", R"rb(
ActiveRecord::Schema[7.2].define(version: 1) do
  create_enum "mood", ["good", "end"]
  create_table "audit.notes", primary_key: ["a", "b"], force: :cascade do |t|
    t.integer "a", null: false
    t.integer "b", null: false
  end
  create_table "notes", id: false, force: :cascade do |t|
    t.enum "mood", default: "good", enum_type: "mood"
    t.enum "moods", array: true,
      enum_type: "mood"
    t.integer "a"
    t.virtual "twice", type: :integer, as: "(a * 2)", stored: true
    t.timestamptz "at", default: -> { "(now() + 'P1D'::interval)" }
    t.tstzrange "during"
    t.string "title"
    t.string "key", default: -> { "lower((title)::text)" }
    t.unique_constraint ["twice"], name: "once"
    t.exclusion_constraint "during WITH &&", using: :gist, name: "apart"
  end
  create_table "uses", id: false do |t|
    t.integer "a"
    t.integer "b"
  end
  add_foreign_key "uses", "audit.notes", column: ["a", "b"], primary_key: ["a", "b"]
  create_view "v", sql_definition: <<-SQL
    SELECT 'it''s (' AS a
    end
  SQL
end)rb" } }));
    const SQLTestDatabase database(postgresql, R"(
        CREATE TYPE mood AS ENUM ('good', 'end');
        CREATE SCHEMA audit;
        CREATE TABLE audit.notes (a int, b int, PRIMARY KEY (a, b));
        CREATE TABLE notes (mood mood DEFAULT 'good', moods mood[], a int, twice int GENERATED ALWAYS AS (a * 2) STORED UNIQUE,
                            at timestamptz DEFAULT now() + interval '1 day', during tstzrange, title varchar,
                            key varchar GENERATED ALWAYS AS (lower(title)) STORED, CONSTRAINT apart EXCLUDE USING gist (during WITH &&));
        CREATE TABLE uses (a int, b int, FOREIGN KEY (a, b) REFERENCES audit.notes))");
    ASSERT_EQ(schema.tables.size(), 3);
    // Of two tables with one name only the first is compared.
    for (const qsizetype leftOut : { 0, 1 }) {
        ORMSchemaInfo some = schema;
        some.tables.removeAt(leftOut);
        EXPECT_EQ(driftLines(DriftComparator::compare(some, wait(database.engine->fetchSchema()), postgresql)),
                  QStringList());
    }
}

TEST(RailsSchemaParser, LeavesOpenWhatHasACondition)
{
    const ORMSchemaInfo schema = parsed(projectFolder({ { "db/schema.rb", R"rb(
ActiveRecord::Schema.define(version: 1) do
  create_table "notes" do |t|
    t.text "body"
  end
  create_table "users", if_not_exists: true do |t|
  end
  add_index "notes", ["body"], type: :fulltext if ActiveRecord::Base.connection.adapter_name == 'Mysql2'
  add_index "users", ["id"], if_not_exists: true
end)rb" } }));
    EXPECT_EQ(schema.tables[0].indexes.size(), 0);
    EXPECT_EQ(schema.tables[1].indexes.size(), 1);
    EXPECT_EQ(schema.partlyKnownTables.keys(), QStringList { "notes" });
}

TEST(RailsSchemaParser, RefusesWhatItCannotRead)
{
    const std::tuple<QString, QByteArray, QString> cases[] {
        { "README", "", "Schema file not found at PATH" },
        { "db/structure.sql", "",
          "Failed to parse schema: DB/structure.sql is written in SQL. Only a schema.rb can be compared." },
        { "db/schema.rb", "ActiveRecord::Schema.define(version: 0) do\n\nend\n", "No models found in PATH" },
        { "db/schema.rb", "\xFF", "Failed to parse schema: Cannot read PATH: it is not UTF-8 text" },
        { "db/schema.rb", "ActiveRecord::Schema.define do\n create_table \"a\" do |t|\n end\n",
          "Failed to parse schema: PATH: a block is never closed" },
    };
    for (const auto &[name, content, message] : cases) {
        const QString root = projectFolder({ { name, content } });
        EXPECT_EQ(failureOf([&] { parsed(root); }).replace(root + "/db/schema.rb", "PATH").replace(root + "/db", "DB"),
                  message);
    }
}
