/*
 * Checks the SQL scripts with which TableDefinition makes a table again, on PostgreSQL, MySQL and
 * SQLite. The central test makes a fixture's tables in one database, runs the script of each in a
 * second one and expects the same script back from there. The usual path is definitionOf: it asks
 * for the query that fits the engine, runs it and turns the result into a script. The other tests
 * look at what that comparison cannot show: single PostgreSQL clauses, session settings, temporary
 * tables, invalid indexes and the text that TableDDLView ends up with.
 */
#include "tablemode/structure/TableDefinition.h"

#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "tablemode/structure/TableDDLView.h"

#include <QPlainTextEdit>

namespace {

// A round trip gives needs to both databases but tables only to the first, as the scripts have to
// make the tables in the second. Whatever a table uses and its script does not make therefore
// belongs in needs, or the second database refuses the script.
struct Fixture {
    /// What the tables need of the database: the definitions do not make it.
    QString needs;
    // Run after needs and a semicolon. A table made here is compared only if it is in names too.
    QString tables;
    /// In an order in which they can be made.
    QStringList names;
};

// Any type other than the two tested for gets the SQLite tables. A view has to be called "seen" in
// each fixture, since definitionOf tells views from tables by that name.
Fixture fixtureFor(DatabaseType type)
{
    if (type == DatabaseType::postgresql) {
        // The sequence shared is in needs because no column owns it: keeper merely calls nextval
        // on it. The sequence of a serial column, such as invoice_id_seq, comes with the table's
        // own script instead. In names, parents precede what inherits from, is a partition of, or
        // refers to them: animal before dog, "Whole" before year before leaf, pay before early and
        // refund. The columns of year stand in another order than those of "Whole", which ATTACH
        // PARTITION allows, so a script has to keep the partition's own order.
        return { R"sql(CREATE TYPE mood AS ENUM ('sad'); CREATE TYPE pair AS (x int, y int);
                       CREATE FOREIGN DATA WRAPPER wrapper; CREATE SERVER far FOREIGN DATA WRAPPER wrapper;
                       CREATE SEQUENCE shared AS smallint INCREMENT -3 START -5 CYCLE)sql",
                 R"sql(
            CREATE TABLE tenant (id int, zone int, PRIMARY KEY (id, zone) WITH (fillfactor = 60));
            CREATE TABLE booking (span int4range, room int CHECK (room < 100),
                                  EXCLUDE USING gist (span WITH &&) WHERE (room > 0) DEFERRABLE INITIALLY DEFERRED);
            CREATE TABLE invoice (id serial PRIMARY KEY, a int, b int, c int, d int,
                FOREIGN KEY (a, b) REFERENCES tenant ON DELETE SET NULL (b),
                CONSTRAINT "Full" FOREIGN KEY (c, d) REFERENCES tenant MATCH FULL DEFERRABLE INITIALLY DEFERRED);
            ALTER TABLE invoice ADD CONSTRAINT later CHECK (a > 5) NOT VALID;
            COMMENT ON TABLE invoice IS 'it''s \ mine'; COMMENT ON COLUMN invoice.a IS 'A';
            COMMENT ON CONSTRAINT later ON invoice IS 'L'; COMMENT ON INDEX invoice_pkey IS 'I';
            COMMENT ON SEQUENCE invoice_id_seq IS 'S';
            CREATE TABLE animal (
                id int GENERATED ALWAYS AS IDENTITY (START 1000 INCREMENT -5 MINVALUE -9 MAXVALUE 2000 CYCLE),
                name text COLLATE "C" DEFAULT 'x' CHECK (name <> ''), size int GENERATED ALWAYS AS (length(name)) STORED);
            CREATE TABLE dog (mood mood NOT NULL DEFAULT 'sad') INHERITS (animal);
            ALTER TABLE dog ALTER name SET DEFAULT 'rex';
            CREATE TABLE stray (name text COLLATE "C", size int) INHERITS (animal);
            ALTER TABLE stray ALTER name DROP DEFAULT;
            CREATE UNLOGGED TABLE "Odd ""Name" ("a b" varchar(9), n int GENERATED ALWAYS AS (length("a b")) STORED,
                                                big text) WITH (fillfactor = 50, toast.autovacuum_enabled = false);
            ALTER TABLE "Odd ""Name" ALTER big SET STORAGE EXTERNAL;
            CREATE UNIQUE INDEX half ON "Odd ""Name" (lower("a b") DESC) INCLUDE (n) WHERE n > 3;
            CREATE TABLE keeper (a int DEFAULT nextval('shared'), b mood[] UNIQUE NULLS NOT DISTINCT DEFERRABLE,
                                 c interval day to second(3), d timestamp(3) DEFAULT now(), e bit varying(9) DEFAULT B'101',
                                 j jsonb DEFAULT '{"a": "it''s"}', CONSTRAINT "No, heirs" CHECK (a <> 0) NO INHERIT);
            CREATE INDEX paths ON keeper USING gin (j jsonb_path_ops) WITH (fastupdate = off);
            CREATE INDEX pages ON keeper USING brin (d timestamp_minmax_multi_ops (values_per_range = 16))
                WITH (pages_per_range = 4);
            CREATE TABLE mixed (own smallserial, a int DEFAULT 4) INHERITS (animal, keeper);
            CREATE TABLE "Whole" (day date, name text) PARTITION BY RANGE (day);
            CREATE TABLE year (name text DEFAULT 'y', day date) PARTITION BY LIST (lower(name));
            ALTER TABLE "Whole" ATTACH PARTITION year FOR VALUES FROM ('2024-01-01') TO (MAXVALUE);
            CREATE TABLE leaf PARTITION OF year FOR VALUES IN ('it''s', NULL);
            CREATE INDEX ON "Whole" (name);
            CREATE TABLE pay (id int, day date, a int, b int, PRIMARY KEY (id, day),
                              FOREIGN KEY (a, b) REFERENCES tenant) PARTITION BY RANGE (day);
            CREATE INDEX ON pay (a);
            CREATE TABLE early PARTITION OF pay FOR VALUES FROM (MINVALUE) TO ('2025-01-01');
            CREATE TABLE refund (pay int, day date, FOREIGN KEY (pay, day) REFERENCES pay);
            CREATE TABLE typed OF pair (x NOT NULL);
            CREATE FOREIGN TABLE remote (a int OPTIONS (name 'A b') NOT NULL) SERVER far OPTIONS (t 'it''s');
            CREATE VIEW seen WITH (security_barrier) AS SELECT id AS "Id" FROM pay;
            ALTER VIEW seen ALTER "Id" SET DEFAULT 7)sql",
                 { "tenant", "booking", "invoice", "animal", "dog", "stray", "Odd \"Name", "keeper", "mixed", "Whole",
                   "year", "leaf", "pay", "early", "refund", "typed", "remote", "seen" } };
    }
    if (type == DatabaseType::mysql) {
        return { "SELECT 1",
                 R"sql(
            CREATE TABLE parent (a int, b int, PRIMARY KEY (b, a)) COMMENT 'it''s';
            CREATE TABLE `odd ``name` (
                id smallint unsigned AUTO_INCREMENT PRIMARY KEY COMMENT 'number', a int, b int,
                price decimal(5, 2) DEFAULT 4.90 CHECK (price > 0), twice int AS (price * 2) STORED,
                story text, UNIQUE (story(10)), FULLTEXT (story),
                CONSTRAINT `To parent` FOREIGN KEY (a, b) REFERENCES parent (b, a) ON DELETE CASCADE)
                ENGINE InnoDB DEFAULT CHARSET latin1 ROW_FORMAT DYNAMIC;
            CREATE TABLE parts (day int) PARTITION BY RANGE (day) (PARTITION early VALUES LESS THAN (9),
                                                                  PARTITION late VALUES LESS THAN MAXVALUE);
            CREATE TABLE words (
                word enum('it''s', 'a,b', '', 'back\\\\slash') NOT NULL DEFAULT 'a,b', flags set('x', 'y''s') DEFAULT 'y''s',
                `a.b` varchar(40) CHARACTER SET ascii COLLATE ascii_bin DEFAULT 'it''s\\n\\\\two' COMMENT 'no; -- comment',
                price decimal(10, 2) unsigned DEFAULT 1.50, bits bit(5) DEFAULT b'101', made varchar(80) DEFAULT (upper('é')),
                changed timestamp(6) NULL DEFAULT current_timestamp(6) ON UPDATE current_timestamp(6),
                KEY `start of` (`a.b`(5) DESC, price)) COMMENT 'x -- \\\\ y';
            CREATE TABLE tree (id int PRIMARY KEY, up int, CONSTRAINT `it's up` FOREIGN KEY (up) REFERENCES tree (id)
                ON DELETE SET NULL ON UPDATE NO ACTION) /*M!100304 WITH SYSTEM VERSIONING */;
            CREATE TABLE nested (a int NOT NULL, day date NOT NULL, PRIMARY KEY (a, day))
                PARTITION BY RANGE COLUMNS (day) SUBPARTITION BY HASH (a) SUBPARTITIONS 2
                (PARTITION `old 'un` VALUES LESS THAN ('2020-01-01') COMMENT 'it''s', PARTITION rest VALUES LESS THAN (MAXVALUE));
            CREATE TABLE places (place point NOT NULL, SPATIAL KEY (place)) ENGINE MyISAM;
            CREATE TABLE one (a int, KEY (a)) ENGINE MyISAM;
            CREATE TABLE merged (a int, KEY (a)) ENGINE MERGE UNION (one) INSERT_METHOD LAST;
            CREATE TABLE quick (a int, b varchar(9), KEY (a) USING HASH, KEY (b) USING BTREE) ENGINE MEMORY;
            CREATE VIEW seen AS SELECT 4711 AS price)sql",
                 { "parent", "odd `name", "parts", "words", "tree", "nested", "places", "one", "merged", "quick",
                   "seen" } };
    }
    // The renamed table has a line break and twelve spaces in its name, so the indentation inside
    // the raw string is part of the data: changing it means changing the entry in names as well.
    // Semicolons in the body of the trigger refuse, in 'x;y' and in comments end no statement, nor
    // do the brackets in the comments of made count. The table notes takes its content from "odd
    // ""name", which is therefore made first.
    return { "SELECT 1",
             R"sql(
        CREATE TABLE strict (id INTEGER PRIMARY KEY AUTOINCREMENT, a ANY CHECK (a <> 3),
                             "b c" TEXT UNIQUE ON CONFLICT IGNORE) STRICT;
        CREATE UNIQUE INDEX half ON strict (lower("b c") DESC) WHERE a > 0;
        CREATE TRIGGER refuse BEFORE DELETE ON strict BEGIN SELECT raise(ABORT, 'no'); SELECT 1; END;
        CREATE TABLE "it's" (a REFERENCES strict DEFERRABLE INITIALLY DEFERRED, b, PRIMARY KEY (b, a)) WITHOUT ROWID;
        CREATE VIRTUAL TABLE words USING fts5(title, body, tokenize = 'porter');
        CREATE TABLE "odd ""name" ([a b] INTEGER PRIMARY KEY DESC, `c``d` DEFAULT 'it''s', 'e' "my type"(3) DEFAULT (1 + 2),
                                   f REAL NOT NULL ON CONFLICT REPLACE DEFAULT 1e3, g COLLATE RTRIM UNIQUE);
        CREATE TABLE made (a, b TEXT AS (a || ';') STORED, /* ( */ c INT AS (a * 2), -- )
                           CONSTRAINT "it's" CHECK (a <> ';'));
        CREATE INDEX wide ON made (a + 1, b COLLATE NOCASE DESC) WHERE b <> 'it''s; --';
        CREATE TABLE grown (a); ALTER TABLE grown ADD b TEXT NOT NULL DEFAULT 'x;y'; ALTER TABLE grown RENAME a TO "a'a";
        ALTER TABLE grown RENAME TO "new
            name";
        CREATE TABLE copied AS SELECT 1 AS one, 'x' AS "two words";
        CREATE VIRTUAL TABLE boxes USING rtree(id, x0, x1, +note TEXT);
        CREATE VIRTUAL TABLE notes USING fts5(g, content = 'odd "name', content_rowid = 'a b');
        CREATE VIEW seen AS SELECT a FROM strict -- all
        )sql",
             { "strict", "it's", "words", "odd \"name", "made", "new\n            name", "copied", "boxes", "notes",
               "seen" } };
}

// Reads the script of one table or view as the database has it now, so a second call after a
// change shows that change.
QString definitionOf(const SQLTestDatabase &database, const QString &name)
{
    const DatabaseType type = database.engine->databaseType();
    // Only the name, schema and kind are filled in; columns and constraints have to come from the
    // query. Foreign, virtual and partitioned tables are passed as plain tables.
    const TableInfo table { .name = name,
                            .schema = database.schema(),
                            .kind = name == "seen" ? SchemaTableKind::view : SchemaTableKind::table };
    // The same type goes to both calls, since script has to read the result of the very query made
    // for that engine.
    return TableDefinition::script(wait(database.engine->executeOwnQuery(TableDefinition::query(table, type))), type);
}

using TableDefinitionOnServer = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(TableDefinitionOnServer);

// Equal scripts show that nothing was lost or altered on the way through the copy. A clause that
// the script leaves out would be missing on both sides, though, and the comparison would still
// hold.
TEST_P(TableDefinitionOnServer, MakesTheSameTablesInAnEmptyDatabase)
{
    const Fixture fixture = fixtureFor(GetParam());
    const SQLTestDatabase original(GetParam(), fixture.needs + ';' + fixture.tables);
    const SQLTestDatabase copy(GetParam(), fixture.needs);
    // The copy fills up as the loop runs, so each script finds the tables of the earlier names in
    // place. One that fails can make later ones fail too.
    for (const QString &name : fixture.names) {
        const QString definition = definitionOf(original, name);
        SCOPED_TRACE(definition);
        wait(copy.engine->executeStatements(definition));
        EXPECT_EQ(definitionOf(copy, name), definition);
    }
}

// Looks for clauses in the script itself, so that one missing from both sides of a round trip is
// noticed.
TEST(TableDefinition, KeepsWhatPostgreSQLRefuses)
{
    const Fixture fixture = fixtureFor(DatabaseType::postgresql);
    const SQLTestDatabase database(DatabaseType::postgresql, fixture.needs + ';' + fixture.tables);
    // The expected text is PostgreSQL's spelling, not the fixture's: WHERE (room > 0) comes back
    // as WHERE ((room > 0)), and fillfactor = 50 as fillfactor='50'. For stray, the explicit DROP
    // DEFAULT matters because the column would otherwise inherit the default 'x' from animal.
    const std::pair<const char *, const char *> cases[] {
        { "booking", "EXCLUDE USING gist (span WITH &&) WHERE ((room > 0)) DEFERRABLE INITIALLY DEFERRED" },
        { "invoice", "ON DELETE SET NULL (b)" },
        { "invoice", "MATCH FULL DEFERRABLE INITIALLY DEFERRED" },
        { "invoice", "CREATE SEQUENCE public.invoice_id_seq AS integer;" },
        { "animal", "INCREMENT BY -5 MINVALUE -9 MAXVALUE 2000 START WITH 1000 CYCLE" },
        { "dog", "INHERITS (public.animal)" },
        { "stray", "ALTER COLUMN name DROP DEFAULT" },
        { "Odd \"Name", "WITH (fillfactor='50', toast.autovacuum_enabled='false')" },
        { "year", "PARTITION BY LIST (lower(name))" },
        { "seen", "ALTER TABLE ONLY public.seen ALTER COLUMN \"Id\" SET DEFAULT 7" },
        { "early", "ATTACH PARTITION public.early FOR VALUES FROM (MINVALUE) TO ('2025-01-01')" },
    };
    for (const auto &[table, expected] : cases)
        EXPECT_THAT(definitionOf(database, table).toStdString(), testing::HasSubstr(expected));
    // The table pay is partitioned, and PostgreSQL records further constraints on refund for the
    // partitions of a referenced table. Only the one that was declared may appear in the script.
    EXPECT_EQ(definitionOf(database, "refund").count("FOREIGN KEY"), 1);
    // Names in the scripts carry their schema, as in public.animal, yet reading them must not
    // leave the session with an empty search_path.
    EXPECT_NE(wait(database.engine->execute("SHOW search_path")).rows->bytes(0, 0), "") << "the session keeps its own";
}

// Takes the script twice from the same database, before and after changing the session's settings,
// and expects no difference.
TEST_P(TableDefinitionOnServer, FollowsNoSettingOfTheSession)
{
    const DatabaseType type = GetParam();
    const bool isMySQL = type == DatabaseType::mysql;
    // The defaults are values whose printed form depends on the settings below. With DateStyle
    // SQL, DMY, for instance, 2024-02-01 is printed as 01/02/2024, which a session reading the
    // month first takes for 2 January. The backslash in 'a\b' is an ordinary character only while
    // standard_conforming_strings is on.
    const SQLTestDatabase database(
        type,
        isMySQL ? "CREATE TABLE t (`key` int AUTO_INCREMENT PRIMARY KEY, b varbinary(9) DEFAULT x'fe00275cc3')"
            : type == DatabaseType::postgresql
            ? R"(CREATE TABLE t (a interval DEFAULT '-1 day -2:03:04', b text DEFAULT 'a\b', c date DEFAULT '2024-02-01'))"
            : "CREATE TABLE t (a)");
    const QString definition = definitionOf(database, "t");
    // SQLite gets a statement without effect, so there the test merely compares two readings.
    const QString settings = isMySQL ? "SET sql_mode = 'ANSI_QUOTES', sql_quote_show_create = 0"
        : type == DatabaseType::postgresql
        ? "SET IntervalStyle = sql_standard; SET standard_conforming_strings = off; SET DateStyle = SQL, DMY;"
          "SET quote_all_identifiers = on"
        : "SELECT 1";
    wait(database.engine->executeStatements(settings));
    EXPECT_EQ(definitionOf(database, "t"), definition);
    if (isMySQL) {
        // The mode set above has to outlast the reading of the definition.
        EXPECT_EQ(wait(database.engine->execute("SELECT @@sql_mode")).value(0, 0).description(), "ANSI_QUOTES");
        // The INSERT is appended directly, so the script has to end its last statement with a
        // semicolon. The row consists of defaults alone, which lets hex(b) show whether the binary
        // default arrived byte for byte.
        const SQLTestDatabase copy(type, definition + "INSERT INTO t () VALUES ()");
        EXPECT_EQ(copy.query("SELECT hex(b) FROM t"), "FE00275CC3") << definition;
    }
}

// Does without definitionOf, which would look in the database's usual schema: a temporary table
// lives in a schema of its session. That schema means nothing elsewhere, so the script is expected
// to say TEMPORARY and leave the schema out, for the serial column's sequence as well.
TEST(TableDefinition, MakesATemporaryTableAsOne)
{
    const SQLTestDatabase database(DatabaseType::postgresql);
    wait(database.engine->execute("CREATE TEMPORARY TABLE t (id serial)"));
    // Has to follow the CREATE, as PostgreSQL makes a session's temporary schema with its first
    // temporary object.
    const QueryResult schema = wait(database.engine->execute("SELECT pg_my_temp_schema()::regnamespace::text"));
    const TableInfo table { .name = "t", .schema = schema.value(0, 0).description() };
    const QString query = TableDefinition::query(table, DatabaseType::postgresql);
    const QString definition
        = TableDefinition::script(wait(database.engine->executeOwnQuery(query)), DatabaseType::postgresql);
    EXPECT_THAT(definition.toStdString(), testing::HasSubstr("CREATE TEMPORARY SEQUENCE t_id_seq"));
    EXPECT_THAT(definition.toStdString(), testing::HasSubstr("CREATE TEMPORARY TABLE t ("));
}

// The two equal rows make the unique build fail. Because it is CONCURRENTLY, PostgreSQL keeps the
// index and marks it invalid, where a plain CREATE INDEX would leave nothing behind.
TEST(TableDefinition, LeavesOutAnIndexThatItsTableBreaks)
{
    const SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE t (a int); INSERT INTO t VALUES (1), (1)");
    EXPECT_THROW(wait(database.engine->execute("CREATE UNIQUE INDEX CONCURRENTLY broken ON t (a)")), DatabaseError);
    EXPECT_FALSE(definitionOf(database, "t").contains("broken"));
    // The schema still lists the index, but as INVALID and not unique, since it vouches for
    // nothing about the rows. It is the table's only index, hence at(0).
    const IndexInfo index = wait(database.engine->fetchSchema()).find("public", "t")->indexes.at(0);
    EXPECT_FALSE(index.isUnique);
    EXPECT_EQ(index.coverage(), "a INVALID");
}

// Covers both outcomes in TableDDLView: the database's definition for a table that exists, and a
// summary for one that does not.
TEST_P(TableDefinitionOnServer, GivesWayToASummaryWithTheReason)
{
    const SQLTestDatabase database(GetParam(), "CREATE TABLE here (a int CHECK (a > 4711))");
    // The TableInfo holds a column but no check, so 4711 can reach the text only from the
    // database. Each call makes a new view, and eventually does the waiting for its text.
    const auto shows = [&](const QString &name, const QString &text) {
        const TableInfo table { .name = name, .schema = database.schema(), .columns = { { "a", "int" } } };
        TableDDLView view(table, GetParam(), database.engine);
        return eventually([&] { return view.findChild<QPlainTextEdit *>()->toPlainText().contains(text); });
    };
    EXPECT_TRUE(shows("here", "4711"));
    EXPECT_TRUE(shows("gone", "-- A summary only"));
}

}
