/*
 * Pins down what DriftComparator reports when the tables an ORM declares are set against those of
 * a database. The tests describe both sides as TableInfo values, pass them to compare() with a
 * database type, and check the resulting items, mostly flattened into text lines so that wording
 * and order count too. The ORM's name decides how strictly the sides are compared: the Drizzle
 * cases tell apart schema, letter case, type lengths and index types, while the Rails cases
 * overlook these. One test reads its live side back from a PostgreSQL database, to meet
 * definitions in the form the server rewrites them to.
 */
#include "drift/check/compare/DriftComparator.h"

#include "StoredProject.h"
#include "model/sql/CanonicalSQL.h"

namespace {

using enum DatabaseType;

/// Tables without columns, each given as "schema.name".
QList<TableInfo> tables(const QStringList &ids)
{
    QList<TableInfo> list;
    // The split is at the first dot: "public.log_1" gives schema "public" and name "log_1". An id
    // without a dot would end up as a schema with an empty name.
    for (const QString &id : ids)
        list.append({ .name = id.section('.', 1), .schema = id.section('.', 0, 0) });
    return list;
}

DriftResult compared(const QString &orm, const TableInfo &declared, const TableInfo &live,
                     DatabaseType type = postgresql)
{
    // Only the ORM's name and the tables are filled in, so ownership, managed schemas and partly
    // known tables keep their defaults. Tests that need those call compare() themselves.
    return DriftComparator::compare({ .ormName = orm, .tables = { declared } }, { { { .tables = { live } } } }, type);
}

TableInfo table(QList<ColumnDefinition> columns, QList<IndexInfo> indexes = {}, QList<ForeignKeyInfo> keys = {})
{
    // Both sides get the same name and schema, so the tables match under strict and loose rules
    // alike and only differences inside them are left to report.
    return { "t", "public", std::move(columns), std::move(indexes), std::move(keys) };
}

// Gives one "object|detail|code value|database value" line per item, with "-" for a side that has
// no value. The detail is dereferenced unchecked, so this suits differences within a table that
// carry one; whole-table results go through driftLines instead.
QStringList texts(const DriftResult &result)
{
    QStringList lines;
    for (const DriftItem &item : result.items)
        lines << QStringList { item.objectName, *item.detail, item.ormValue.value_or("-"), item.dbValue.value_or("-") }
                     .join('|');
    return lines;
}

}

TEST(DriftComparator, ChoosesAndMatchesTables)
{
    // The total counts tables of either side once. In the first case B and app.b match despite
    // case and schema, so a, b and c make 3. Rails looks only at the schema where its tables are
    // found, leaving out auth.tokens beside public.users, but reports that table when nothing
    // matches. Drizzle tells a from A and skips schemas it declares nothing in, unless
    // managedSchemas names them, as with more.c. For TypeORM the schema matters on PostgreSQL but
    // not on MySQL.
    const struct {
        QString orm;
        QStringList declared, live, expected;
        int total;
        DatabaseType type = postgresql;
        QSet<QString> managedSchemas = {};
    } cases[] {
        { "Rails",
          { "public.a", "public.B" },
          { "app.c", "app.b" },
          { "a table a missingInDB", "c table c missingInCode" },
          3 },
        { "Eloquent",
          { "public.jobs" },
          { "public.jobs", "public.cache", "public.spatial_ref_sys", "public.theirs" },
          {},
          1 },
        { "Rails",
          { "public.users" },
          { "auth.users", "auth.tokens", "public.users", "public.old" },
          { "old table old missingInCode" },
          2 },
        { "Rails",
          { "public.a" },
          { "auth.tokens" },
          { "a table a missingInDB", "tokens table tokens missingInCode" },
          2 },
        { "Drizzle",
          { "public.a" },
          { "public.A", "audit.log" },
          { "public.a table a missingInDB", "public.A table A missingInCode" },
          2 },
        { "Drizzle",
          { "audit.a" },
          { "public.b", "audit.a", "more.c" },
          { "more.c table c missingInCode" },
          2,
          postgresql,
          { "audit", "more" } },
        { "TypeORM", { "public.a" }, { "shop.a" }, { "public.a table a missingInDB" }, 1 },
        { "TypeORM", { "public.a" }, { "shop.a" }, {}, 1, mysql },
    };
    for (const auto &each : cases) {
        // The same ownership rule serves each case but matters only for "public.theirs", which
        // must be neither reported nor counted.
        const ORMSchemaInfo orm { .ormName = each.orm,
                                  .tables = tables(each.declared),
                                  .managedSchemas = each.managedSchemas,
                                  .owns = [](const QString &name) { return name != "theirs"; } };
        const DriftResult result = DriftComparator::compare(orm, { { { .tables = tables(each.live) } } }, each.type);
        EXPECT_EQ(driftLines(result), each.expected);
        // Checked apart from the lines because a table that is left out must also stay out of the
        // total, which an empty list of differences would not show.
        EXPECT_EQ(result.totalDBTables, each.total) << each.live.join(' ');
    }
}

TEST(DriftComparator, ExpectsNoPartitionInTheCode)
{
    QList<TableInfo> live = tables({ "public.log", "public.log_1", "public.log_2" });
    // Both children point at the root by schema and name. log_1 is then not reported although the
    // code lacks it, while log_2, which the code does declare, must still be found and not be
    // called missing.
    live[1].partitionRoot = live[2].partitionRoot = { "public", "log" };
    const ORMSchemaInfo schema { .ormName = "Eloquent", .tables = tables({ "public.log", "public.log_2" }) };
    EXPECT_EQ(driftLines(DriftComparator::compare(schema, { { { .tables = live } } }, postgresql)), QStringList());
}

TEST(DriftComparator, TakesNothingThatAParserDidNotUnderstandForADifference)
{
    // Column b exists only in the code and is still reported. Column c, its index and its foreign
    // key exist only in the database, and are held back because t is listed as partly known, under
    // the spelling "T".
    const TableInfo declared = table({ { "a", "text" }, { "b", "text" } });
    const TableInfo live = table({ { "a", "text" }, { "c", "text" } }, { { .columns = { "c" } } },
                                 { { .sourceColumn = "c", .referencedTable = "u" } });
    // An empty reason stands for a definition that was not fully read. The line break in the
    // reason for u must collapse to a single space, or u and v would not share one note. Table w
    // is optional, so its absence from the database is no difference.
    const ORMSchemaInfo schema { .ormName = "Eloquent",
                                 .tables = QList { declared } + tables({ "public.w", "public.z" }),
                                 .partlyKnownTables
                                 = { { "T", "" }, { "u", "the call\n x()" }, { "v", "the call x()" }, { "w", "" } },
                                 .optionalTables = { "w" } };
    const DriftResult result = DriftComparator::compare(
        schema, { { { .tables = QList { live } + tables({ "public.v", "public.U", "public.x" }) } } }, postgresql);
    EXPECT_EQ(driftLines(result),
              QStringList({ "z table z missingInDB", "x table x missingInCode", "t column b missingInDB" }));
    // Fits t, z and x: the absent optional w and the database's partly known v and U are not
    // counted.
    EXPECT_EQ(result.totalDBTables, 3);
    // Tables are grouped by reason and named as the database spells them, hence "t" and "U" rather
    // than "T" and "u". Table w gets no note, since there is nothing in the database to compare it
    // with.
    EXPECT_EQ(result.notes,
              QStringList({ "Not fully compared, because not all of their definition can be read from your code: t",
                            "Not fully compared, because of the call x(): U, v",
                            "What only your database has of these tables is not reported." }));
}

TEST(DriftComparator, DescribesEachDifferenceInOrder)
{
    // The two rows named "k" are one composite foreign key, listed out of order on purpose: "new"
    // has position 1 and "c" keeps the default, so the key must read c, new → (a, b). The index
    // columns carry a table prefix, quotes and a direction, which the description drops.
    const TableInfo declared
        = table({ { .name = "new", .dataType = "text" },
                  { .name = "c",
                    .dataType = "varchar(9)",
                    .defaultValue = "'A'::text",
                    .isPrimaryKey = true,
                    .enumValues = QStringList { "x", "y" } } },
                { { .columns = { "\"t\".\"new\"", "\"c\" DESC" }, .isUnique = true, .indexType = "BTREE" } },
                { { .name = "k",
                    .sourceColumn = "new",
                    .referencedTable = "u",
                    .referencedColumn = "b",
                    .onDelete = "cascade",
                    .position = 1 },
                  { .name = "k",
                    .sourceColumn = "c",
                    .referencedTable = "u",
                    .referencedColumn = "a",
                    .onDelete = "cascade" } });
    const TableInfo live = table(
        { { .name = "old", .dataType = "date" },
          { .name = "c", .dataType = "bigint", .isNullable = false, .generation = ColumnGeneration::identityAlways } },
        { { .columns = { "old" }, .indexType = "hash" } });

    const DriftResult strict = compared("Drizzle", declared, live);
    // Columns on one side only come first, then the changes of shared columns, then indexes and
    // foreign keys. Blank parts of the key are filled in strictly: the schema becomes public and
    // the missing update action NO ACTION.
    EXPECT_EQ(texts(strict),
              QStringList(
                  { "new|Column in code, not in database|new text|-", "old|Column in database, not in code|-|old date",
                    "c|type|varchar(9)|bigint", "c|nullable|nullable|not null", "c|default|'A'|no default",
                    "c|primary key|primary key|not primary key", "c|generation|none|identityAlways",
                    "c|enum values|x, y|not enum", "new, c|Index in code, not in database|unique btree index(new, c)|-",
                    "old|Index in database, not in code|-|hash index(old)",
                    "c, new|Foreign key in code, not in database|c, new → public.u(a, b) ON DELETE CASCADE ON UPDATE "
                    "NO ACTION|-" }));
    EXPECT_EQ(strict.driftedTables(), QStringList { "public.t" });
    EXPECT_EQ(driftDirection(strict.itemsForTable("public.t")), DriftDirection::diverged);
    // Items 0 and 8 are the column and the index found only in the code, so together they point
    // one way. Item 1, the column found only in the database, points the other way.
    EXPECT_EQ(driftDirection({ strict.items[0], strict.items[8] }), DriftDirection::codeAhead);
    EXPECT_EQ(driftDirection({ strict.items[1] }), DriftDirection::dbAhead);

    const QStringList loose = texts(compared("Rails", declared, live));
    // Loose rules give 9 items where strict ones gave 11. The three lines below show what is lost
    // in the wording: the default is lowercased, and index type, referenced schema, referenced
    // columns and actions stay blank.
    EXPECT_EQ(loose.size(), 9);
    EXPECT_THAT(loose,
                testing::IsSupersetOf(
                    QStringList { "c|default|a|no default", "old|Index in database, not in code|-| index(old)",
                                  "c|Foreign key in code, not in database|c → .u() ON DELETE  ON UPDATE |-" }));
}

TEST(DriftComparator, ReportsAUniqueKeyOfATablesDefinitionUnlessTheCodeCannotHaveIt)
{
    const TableInfo declared = table({ { "a", "text" } });
    TableInfo live = declared;
    // SQLite gives such a name to the index it creates by itself for a UNIQUE or PRIMARY KEY
    // constraint in CREATE TABLE. Eloquent reports it, while for Rails it is passed over.
    live.indexes = { { "sqlite_autoindex_t_1", { "a" }, true, "btree" } };
    EXPECT_EQ(texts(compared("Eloquent", declared, live, sqlite)),
              QStringList { "a|Index in database, not in code|-|unique  index(a)" });
    EXPECT_EQ(texts(compared("Rails", declared, live, sqlite)), QStringList());
}

TEST(DriftComparator, TellsSpellingsOfTypesAndDefaultsFromChanges)
{
    // Lengths, precision, schema prefixes and aliases are overlooked, but being an array is not:
    // an unknown type agrees with public.mood, yet an unknown array type does not. Time zones and
    // integer sizes still count on PostgreSQL, whereas SQLite's bigint and INTEGER are the same.
    const struct {
        DatabaseType type;
        QString declared, live;
        bool agrees;
    } types[] {
        { postgresql, "varchar(255)", "character varying", true },
        { postgresql, "varchar[]", "character varying(20)[]", true },
        { postgresql, "datetime", "timestamp(6) without time zone", true },
        { postgresql, "citext", "extensions.citext", true },
        { postgresql, unknownType, "public.mood", true },
        { postgresql, unknownType + "[]", "public.mood", false },
        { postgresql, "text[]", "text", false },
        { postgresql, "timestamp", "timestamp with time zone", false },
        { postgresql, "integer", "bigint", false },
        { mysql, "int(10) unsigned", "int", true },
        { mysql, "jsonb", "longtext", true },
        { mysql, "varchar", "text", false },
        { sqlite, "bigint", "INTEGER", true },
        { sqlite, "integer", "real", false },
    };
    for (const auto &[type, declared, live, agrees] : types)
        EXPECT_EQ(compared("Rails", table({ { "c", declared } }), table({ { "c", live } }), type).items.isEmpty(),
                  agrees)
            << declared << " " << live;

    // Casts are stripped only outside quotes, so the text '::' survives. The two long numbers are
    // 2^53 + 1 and 2^53, which become equal as doubles, so they must not be compared that way.
    // Trailing zeros go only after a decimal point: 1.00 equals true, but 10 is not 100. NULL and
    // a sequence's nextval both count as having no default, while an empty string or empty array
    // is a real one.
    const std::tuple<std::optional<QString>, std::optional<QString>, bool> defaults[] {
        { "gen_random_uuid()", std::nullopt, false },
        { std::nullopt, "gen_random_uuid()", false },
        { unknownDefault, "5", true },
        { "NULL", "nextval('s'::regclass)", true },
        { "now()", "current_timestamp(6)", true },
        { "CURRENT_TIMESTAMP", "(datetime('now'))", true },
        { "true", "1.00", true },
        { "-1.50", "'-1.5'::numeric", true },
        { "::", "'::'::character varying", true },
        { "9007199254740993", "9007199254740992", false },
        { "10", "100", false },
        { "''", std::nullopt, false },
        { std::nullopt, "ARRAY[]::text[]", false },
    };
    for (const auto &[declared, live, agrees] : defaults)
        EXPECT_EQ(compared("Rails", table({ { "c", "text", true, declared } }), table({ { "c", "text", true, live } }))
                      .items.isEmpty(),
                  agrees)
            << declared.value_or("") << " " << live.value_or("");

    const auto defaultLines = [](const QString &type, const QString &declared, const std::optional<QString> &live) {
        return texts(
            compared("TypeORM", table({ { "c", type, true, declared } }), table({ { "c", type, true, live } }), mysql));
    };
    // A declared "uuid" default on a varchar column is not expected in the database, so its
    // absence there is no difference.
    EXPECT_EQ(defaultLines("varchar", "uuid", std::nullopt), QStringList());
    EXPECT_EQ(defaultLines("int", "0", "1"), QStringList { "c|default|0|1" });
    // The same 0 and 1 as above are worded as booleans, because tinyint(1) is MySQL's usual
    // boolean column.
    EXPECT_EQ(defaultLines("tinyint(1)", "0", "1"), QStringList { "c|default|false|true" });
}

TEST(DriftComparator, StrictlyRecognisesWhatPostgreSQLRewrites)
{
    // Each row holds a column that must match itself after a trip through the server, then a type
    // and a default that must each be told from it. PostgreSQL stores parsed expressions rather
    // than the text given: jsonb, for instance, comes back with spaces added and its shorter key
    // "a" before "theme".
    const struct {
        QString type, value, otherType, otherValue;
    } columns[] {
        { "integer", "-1", "bigint", "1" },
        { "numeric(6)", "'10'", "numeric(6,1)", "100" },
        { "varchar(20)", "'It''s'", "varchar(21)", "'it''s'" },
        { "char", "NULL", "char(2)", "'n'" },
        { "timestamp(3)", "'2020-01-01T10:00:00.000Z'", "timestamp(3) with time zone", "now()" },
        { "timestamptz(3)", "now() + interval '1 hour'", "timestamptz", "now()" },
        { "time(2)", "'9:00'", "time", "LOCALTIME" },
        { "jsonb", R"('{"theme":"dark","a":[1,2]}'::jsonb)", "json", R"('{"theme":"light","a":[1,2]}')" },
        { "varchar(5)[][]", R"('{"a","b"}')", "varchar(5)", "'{a}'" },
        { "int[]", "ARRAY[1,2]", "int8[]", "ARRAY[1]" },
        { "text", "lower('A') || 'b'", "varchar", "upper('A') || 'b'" },
    };
    // Columns are named by their position in the list above, so c2 is the varchar(20), c4 the
    // timestamp(3) and c10 the text column; reordering that list breaks these rows. The server
    // rewrites predicates too, such as IN to = ANY, LIKE to ~~ and BETWEEN to two comparisons.
    const struct {
        QString key, predicate, otherKey, otherPredicate;
    } indexes[] {
        { R"(lower("c2") DESC NULLS LAST)", R"("t"."c2" IN ('a', 'b'))", "upper(c2)", "c2 IN ('a')" },
        { R"("c10" text_pattern_ops)", R"(c2 LIKE 'a%' AND t.c0 != -1)", "c0", "c2 NOT LIKE 'a%' AND c0 != -1" },
        { "c0", "c0 BETWEEN 1 AND 5 OR c0 NOT IN (7, 8) OR c4 > '2020-01-01'", "c1", "c0 BETWEEN 1 AND 6" },
    };
    const SQLTestDatabase database(postgresql, "CREATE TABLE t ()");
    TableInfo declared = table({}), otherTypes = declared, otherValues = declared;
    for (const auto &[type, value, otherType, otherValue] : columns) {
        // Taken before the append below, so numbering starts at c0 and matches the column's index.
        const QString name = "c" + QString::number(declared.columns.size());
        database.query("ALTER TABLE t ADD " + name + ' ' + type + " DEFAULT " + value);
        declared.columns.append({ name, type, true, value });
        // No default is given here, which also yields default differences; the check further down
        // therefore counts only the type lines.
        otherTypes.columns.append({ name, otherType });
        otherValues.columns.append({ name, type, true, otherValue });
    }
    for (const auto &[key, predicate, otherKey, otherPredicate] : indexes) {
        database.query("CREATE INDEX ON t (" + key + ") WHERE " + predicate);
        declared.indexes.append({ .columns = { key }, .indexType = "btree", .predicate = predicate });
        otherTypes.indexes.append({ .columns = { otherKey }, .indexType = "btree", .predicate = predicate });
        otherValues.indexes.append({ .columns = { key }, .indexType = "btree", .predicate = otherPredicate });
    }
    // Fetched after all columns and indexes exist, since the snapshot has to contain them. The
    // test relies on t being the first table returned.
    const TableInfo live = wait(database.engine->fetchSchema()).tables().first();

    EXPECT_EQ(texts(compared("Drizzle", declared, live)), QStringList());
    for (const auto &[changed, detail] : { std::pair { otherTypes, "|type|" }, { otherValues, "|default|" } }) {
        const QStringList found = texts(compared("Drizzle", changed, live));
        // Each altered column must be noticed exactly once: a smaller count means that normalising
        // went too far and made two different definitions equal.
        EXPECT_EQ(found.filter(detail).size(), std::ssize(columns)) << found.join('\n');
        EXPECT_EQ(found.filter("Index in code").size(), std::ssize(indexes)) << found.join('\n');
    }
}

TEST(DriftComparator, LooselyComparesKeysByTheirColumns)
{
    const QList<ColumnDefinition> columns { { "a", "text" }, { "b", "text" } };
    const auto lines = [&](const QList<IndexInfo> &declared, const QList<IndexInfo> &live) {
        return driftLines(compared("Rails", table(columns, declared), table(columns, live)));
    };
    // Column order, letter case, direction and the predicate are all overlooked here.
    EXPECT_EQ(lines({ { .columns = { "B DESC", "a" } } }, { { .columns = { "a", "b" }, .predicate = "a > b" } }),
              QStringList());
    // Uniqueness still separates the two sides, and the two identical database indexes are
    // reported as one.
    EXPECT_EQ(lines({ { .columns = { "a" }, .isUnique = true } }, { { .columns = { "a" } }, { .columns = { "a" } } }),
              QStringList({ "t index a missingInDB", "t index a missingInCode" }));

    const auto keyed = [&](const QString &target) {
        return table(columns, {}, { { .sourceColumn = "a", .referencedTable = target } });
    };
    // An empty target agrees with whatever table the database references, but the key itself must
    // still exist, as the next check shows.
    EXPECT_EQ(compared("Rails", keyed(""), keyed("users")).items.size(), 0);
    EXPECT_EQ(compared("Rails", keyed(""), table(columns)).items.size(), 1);
    // A changed target on the same column is one item holding both tables, not a missing key on
    // each side. value(0) returns a default item if the list is empty, so the check below would
    // fail instead of reading out of bounds.
    const DriftItem moved = compared("Rails", keyed("people"), keyed("users")).items.value(0);
    EXPECT_EQ(moved.ormValue.value_or("") + " | " + moved.dbValue.value_or(""), "people | users");
}
