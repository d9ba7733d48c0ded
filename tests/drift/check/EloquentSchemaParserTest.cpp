/*
 * Checks what the Eloquent reader makes of migrations by replaying small PHP files written to a
 * temporary project. The statements of a case are wrapped into a migration, parseProject() runs
 * them against an imagined database, and the resulting tables are compared as an outline. What
 * cannot be evaluated must not be guessed: the table then appears in partlyKnownTables with a
 * reason, or in optionalTables if it may not exist. If even the name of a table is unknown, owns()
 * turns false for names the migrations do not settle and a note says so. The later tests add
 * configuration, dumps and packages as further sources of doubt.
 */
#include "Declarations.h"
#include "StoredProject.h"
#include "model/sql/CanonicalSQL.h"

using enum DatabaseType;
using testing::HasSubstr;

namespace {

// The file name is part of what is tested: the reasons for partly known tables end with " in
// 1_change.php".
ORMSchemaInfo parseFile(const QByteArray &content)
{
    return parseProject("Eloquent", { projectFolder({ { "database/migrations/1_change.php", content } }) });
}

/// Behind the creation of a table `a` with a column `id`.
ORMSchemaInfo parseUp(const QByteArray &statements)
{
    // The statements land inside up(), and the text ends with the closing braces of up() and the
    // class. A case may close these itself and open two others in their place, as the one that
    // defines helper() does. $this->name evaluates to 'b'.
    return parseFile("<?php return new class extends Migration { protected $name = 'b'; function up() {\n"
                     "Schema::create('a', fn ($table) => $table->id());\n"
                     + statements + "} };");
}

// The parameter is called $t, which some cases use on purpose to hide a $t from outside the
// closure.
QByteArray onTable(const QByteArray &statements) { return "Schema::table('a', function ($t) { " + statements + " });"; }

}

using EloquentProject = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(EloquentProject);

TEST_P(EloquentProject, ShowsNoDriftAndThenExactlyEachChange)
{
    // Changes that list engines at the end are meant for those alone. SQLite cannot alter a
    // default or drop a constraint, and MySQL wants the table named in DROP INDEX, so it has an
    // entry of its own. The SQL drops an index by its name, members_nick_index, whereas the drift
    // names it by its column, handle.
    const StoredProject project("Eloquent", "eloquent", GetParam());
    project.expectNoDrift();
    project.expectEach({
        { "ALTER TABLE topics DROP COLUMN is_locked", { "topics column is_locked missingInDB" } },
        { "ALTER TABLE people DROP COLUMN title", { "people column title missingInDB" } },
        { "ALTER TABLE people ADD COLUMN color text", { "people column color missingInCode" } },
        { "ALTER TABLE samples DROP COLUMN search", {} },
        { "ALTER TABLE invoices DROP COLUMN total", {} },
        { "ALTER TABLE invoices DROP COLUMN number", { "invoices column number missingInDB" }, { postgresql, mysql } },
        { "ALTER TABLE members DROP COLUMN phone", { "members column phone missingInDB" } },
        { "ALTER TABLE members ADD COLUMN fax text", { "members column fax missingInCode" } },
        { "CREATE TABLE drafts (id integer)", { "drafts table drafts missingInCode" } },
        { "DROP TABLE counters", { "counters table counters missingInDB" } },
        { "DROP INDEX members_nick_index", { "members index handle missingInDB" }, { postgresql, sqlite } },
        { "DROP INDEX members_email_unique ON members", { "members index email missingInDB" }, { mysql } },
        { "CREATE INDEX by_state ON posts (state)", { "posts index state missingInCode" } },
        { "ALTER TABLE posts ALTER title DROP NOT NULL", { "posts column title nullable" }, { postgresql } },
        { "ALTER TABLE samples MODIFY big text NOT NULL DEFAULT '1'", { "samples column big type" }, { mysql } },
        { "ALTER TABLE members ALTER role SET DEFAULT 'writer'",
          { "members column role default" },
          { postgresql, mysql } },
        { "ALTER TABLE posts DROP CONSTRAINT posts_editor_id_foreign",
          { "posts foreignKey editor_id missingInDB" },
          { postgresql, mysql } },
    });
}

// In the outline, = introduces a default, with ? for one whose value is not known. Indexes and
// foreign keys follow the semicolon. A foreign key whose target the code does not name has nothing
// after the >, as with person_id.
TEST(Eloquent, ReplaysWhatAMigrationDoes)
{
    // A change() describes the column anew, so nullable and the default 'y' are lost when
    // string('x') does not repeat them. hasColumn('a', 'id') is true, which settles the && without
    // knowing $any. No engine is given, and the driver name then evaluates to 'pgsql', so y is
    // added and not x. The loop over gone, a and id skips gone because there is no such table,
    // adds x to a and breaks before it reaches id; the closure's own $each does not disturb the
    // loop's.
    const std::pair<QByteArray, QString> cases[] {
        { onTable("$t->text('x')->nullable()->default('y'); $t->string('x')->change();"),
          "a(id bigint, x varchar(255))" },
        { onTable("$t->boolean('x')->default();"), "a(id bigint, x boolean = true)" },
        { onTable("$t->text('x')->unique(); $t->text('x')->unique(false)->change();"), "a(id bigint, x text)" },
        { onTable("$t->uuid(); $t->decimal(column: 'x', places: 4); $t->DateTime('y');"),
          "a(id bigint, uuid uuid, x decimal(8,4), y timestamp)" },
        { onTable("$t->charset('utf8'); $t->comment('x'); $t->after('id', function ($u) { $u->date('y'); });"),
          "a(id bigint, y date)" },
        { onTable("$t->uuid('x')->default(new Expression('gen_random_uuid()')); $t->date('y')->default(today());"),
          "a(id bigint, x uuid = uuid, y date = ?)" },
        { onTable("$t->foreignId('person_id')->constrained(); $t->foreignId('x')->constrained(table: 'a');"),
          "a(id bigint, person_id bigint, x bigint; person_id > ; x > a)" },
        { onTable("$t->foreignId('x')->index()->constrained('a'); $t->dropConstrainedForeignId('x');"),
          "a(id bigint)" },
        { onTable(
              "$t->foreign('id', 'k')->on('a'); $t->dropForeign('k'); $t->unique('id', 'u'); $t->dropUnique(['id']);"),
          "a(id bigint)" },
        { onTable("$t->text('x')->unique()->change(); $t->dropUnique(['x']);"), "a(id bigint, x text; unique x)" },
        { onTable("$t->removeColumn('id');"), "a(id bigint)" },
        { onTable("$t->morphs('x'); $t->dropIndex(['x_id', 'x_type']);"),
          "a(id bigint, x_id bigint, x_type varchar(255))" },
        { onTable("$t->date('x'); $t->date('y'); $t->date('z');") + "Schema::dropColumns('a', ['x', 'z']);",
          "a(id bigint, y date)" },
        { onTable("if (Schema::hasColumns('a', ['id', 'x'])) return; $t->text('x');"), "a(id bigint, x text)" },
        { onTable("if (!Schema::hasColumn('a', 'id') && $any) $t->text('id'); elseif (Schema::hasTable('a')) "
                  "$t->text('x'); else $t->text('y');"),
          "a(id bigint, x text)" },
        { "$driver = DB::connection()->getDriverName(); if ($driver === 'sqlite') { return; }"
              + onTable("if ($driver != 'pgsql') { $t->text('x'); } else { $t->text('y'); }"),
          "a(id bigint, y text)" },
        { "Schema::whenTableHasColumn('a', 'id', fn ($t) => $t->text('x'));"
          "Schema::whenTableDoesntHaveColumn('a', 'id', fn ($t) => $t->text('y'));",
          "a(id bigint, x text)" },
        { "Schema::create('audit.logs', fn ($t) => $t->id());", "a(id bigint) logs(id bigint)" },
        { "if (Schema::hasTable('a')) { return; } Schema::drop('a');", "a(id bigint)" },
        { "DB::transaction(function () { Schema::rename('a', $this->name); });", "b(id bigint)" },
        { onTable("foreach (['x', 'y'] as $name) { $t->text($name)->index($name); }"),
          "a(id bigint, x text, y text; index x; index y)" },
        { "$all = ['gone', 'a', 'id']; foreach ($all as $each) { if (!Schema::hasTable($each)) { continue; }"
          "Schema::table($each, function ($each) { $each->date('x'); }); break; }",
          "a(id bigint, x date)" },
        { "if (app()->isLocal()) { DB::table('a')->insert([]); } DB::statement('UPDATE a SET id = 1');",
          "a(id bigint)" },
    };
    for (const auto &[statements, expected] : cases)
        EXPECT_EQ(outline(parseUp(statements).tables), expected) << statements.constData();
    // Statements outside a class and its up() are replayed too.
    EXPECT_EQ(outline(parseFile("<?php Schema::create('a', function ($t) { $t->id(); });").tables), "a(id bigint)");
}

TEST(Eloquent, EvaluatesLiteralCode)
{
    // The closure's $t hides the outer one, which stays 'x', becomes 'xz' and picks 'b' from the
    // configured names. In the switch, 'pgsql' renames a to c and, having no break, falls into
    // default, which renames c to d. pairs('y') gives rows without a key 1, so $type is null for
    // both and both columns are added. An index on c of table b gets the name b_c_index, so
    // hasIndex() finds it and b is dropped again.
    const std::pair<QByteArray, QString> cases[] {
        { "$all = ['a' => 'x', 'c' => 'y'];"
          "foreach ($all as $name => $column) { if (Schema::hasTable($name)) Schema::table($name, function ($t) use "
          "($column) { $t->text($column); }); }",
          "a(id bigint, x text)" },
        { "collect(['x' => 'y'])->each(function ($value, $key) { Schema::table('a', fn ($t) => "
          "$t->renameColumn('id', \"{$key}_$value\")); });",
          "a(x_y bigint)" },
        { "foreach ($this->pairs('y') as ['name' => $name, 1 => $type]) if ($type === null) "
              + onTable("$t->text($name);"),
          "a(id bigint, x text, y text)" },
        { "$t = 'x'; " + onTable("$t->date('y');") + "$t .= 'z'; " + onTable("$u = $t; $t->date('w');")
              + "Schema::rename('a', config('sets.names')[$t] ?? 'none');",
          "b(id bigint, y date, w date)" },
        { "switch (DB::getDriverName()) { case 'mysql': Schema::drop('a'); break; case 'pgsql': Schema::rename('a', "
          "'c'); default: Schema::rename('c', 'd'); }",
          "d(id bigint)" },
        { "if (in_array(config('database.default'), ['mysql', 'sqlite'])) { return Schema::drop('a'); }"
          "Schema::rename('a', empty(config('sets.names')) ? 'e' : 'f');",
          "f(id bigint)" },
        { "$add = fn ($t) => $t->date('y'); Schema::table('a', $add); " + onTable("$t->dropColumn('y');"),
          "a(id bigint)" },
        { "$change = function ($t) { $t->renameColumn('id', sprintf('%s_%s', 'x', 1)); }; Schema::table('a', $change);"
          "Schema::connection(config('sets.connection', config('database.default')))->create('b', fn ($t) => "
          "$t->index('c')); if (Schema::hasIndex('b', 'b_c_index')) Schema::drop('b');",
          "a(x_1 bigint)" },
        { "try { Schema::rename('a', 'g'); } catch (Exception $e) { throw $e; }", "g(id bigint)" },
        { "DB::statement(\"ALTER TABLE \\\"$this->table\\\" RENAME TO i\");", "i(id bigint)" },
        { "DB::statement(<<<SQL\n ALTER TABLE {$this->table} RENAME TO \"h\"\nSQL);", "h(id bigint)" },
    };
    for (const auto &[statements, expected] : cases) {
        // down() uses the variable names of the cases, $all and $t, and drops c. It must neither
        // run nor lend its values to up(). The entry 'on' reads a variable that is set nowhere in
        // the project, and must not keep the names beside it from being known.
        const QString root = projectFolder(
            { { "config/sets.php", "<?php return ['on' => env('ON'), 'names' => ['xz' => 'b']];" },
              { "database/migrations/1_change.php",
                "<?php return new class extends Migration { private string $table = 'a';"
                "private function pairs($last) { return [['name' => 'x', null], ['name' => $last, null]]; }"
                "function down() { $all = ['c']; $t = 'down'; foreach ($all as $each) Schema::drop($each); }"
                "function up() { Schema::create('a', fn ($table) => $table->id());"
                    + statements + "} };" } });
        const ORMSchemaInfo schema = parseProject("Eloquent", { root });
        EXPECT_EQ(outline(schema.tables), expected) << statements.constData();
        // A correct outline is not enough: everything here can be worked out, so no table may be
        // left in doubt.
        EXPECT_TRUE(schema.partlyKnownTables.isEmpty()) << statements.constData();
    }
}

TEST(Eloquent, KnowsInPartWhatItDoesNotUnderstand)
{
    // What is in doubt is left out of the outline and what is certain stays. If x may or may not
    // have been changed, it goes; if it is either text or date, it stays as user-defined. In the
    // sprintf() case %2$s takes the second argument, $this->name, so the doubt falls on b and a is
    // untouched. An unknown name puts the doubt on a, the table it could mean. For b and c without
    // a reason, the migrations never create the table they alter or rename.
    const struct {
        QByteArray statements;
        /// Of "a" and of the further ones.
        QString tables;
        /// By the names of the tables.
        QMap<QString, QString> reasons;
        // Tables that may not exist at all, such as one created under an unknown condition or
        // possibly dropped.
        QSet<QString> optional = {};
    } cases[] {
        { "Schema::table('b', fn ($t) => $t->text('x'));", "a(id bigint, x text) b(x text)", { { "b", "" } } },
        { "Schema::connection('logs')->create('b', fn ($t) => $t->id());",
          "a(id bigint, x text)",
          { { "b", "its connection" } } },
        { "if (config('b.on')) { Schema::create('b', fn ($t) => $t->id()); }",
          "a(id bigint, x text) b(id bigint)",
          { { "b", "the condition (config('b.on'))" } },
          { "b" } },
        { "if (env('X')) { " + onTable("$t->text('x')->nullable()->change(); $t->date('y');") + "}",
          "a(id bigint)",
          { { "a", "the condition (env('X'))" } } },
        { "if (env('X')) { return; }" + onTable("$t->date('x')->change();"),
          "a(id bigint, x user-defined)",
          { { "a", "the condition (env('X'))" } } },
        { onTable("$t->money('price'); $t->userstamps(); $t->date('y');"),
          "a(id bigint, x text, y date)",
          { { "a", "the call money('price')" } } },
        { onTable("$t->dropUserstamps();"), "a()", { { "a", "the call dropUserstamps()" } } },
        { onTable("Audit::addColumns($t);"), "a(id bigint, x text)", { { "a", "code that is handed $t" } } },
        { onTable("foreach (['y', $name] as $each) { $t->text($each); }"),
          "a(id bigint, x text, y text)",
          { { "a", "the name $each" } } },
        { "Schema::table('a', [$this, 'change']);", "a()", { { "a", "the callback [$this, 'change']" } } },
        { "DB::statement('CREATE UNIQUE INDEX by_x ON public.a (lower(x))');",
          "a(id bigint, x text)",
          { { "a", "an SQL statement" } } },
        { "DB::unprepared(\"ALTER TABLE a ALTER COLUMN x TYPE {$type}, ADD y int\");",
          "a(id bigint)",
          { { "a", "an SQL statement" } } },
        { "DB::statement('ALTER TABLE a ADD FULLTEXT by_x (x), ADD y int AFTER x');",
          "a(id bigint, x text)",
          { { "a", "an SQL statement" } } },
        { "DB::statement(\"ALTER TABLE a $change\");", "a()", { { "a", "an SQL statement" } } },
        { "DB::statement(sprintf('ALTER TABLE %2$s ADD y %s', $type, $this->name));",
          "a(id bigint, x text)",
          { { "b", "an SQL statement" } } },
        { "User::all()->each(function ($user) { Schema::dropIfExists('a'); });",
          "a(id bigint, x text)",
          { { "a", "code that may not run" } },
          { "a" } },
        { "foreach ($all as $each) Schema::table($each, fn ($t) => $t->softDeletes());",
          "a(id bigint, x text)",
          { { "a", "the name $each" } } },
        { onTable("$t->index('x', 'by_x');") + "Schema::table($p . 'b', fn ($t) => $t->dropIndex('by_x'));",
          "a(id bigint, x text)",
          { { "a", "the name $p . 'b'" } } },
        { "Schema::whenTableDoesntHaveIndex('a', 'by_x', fn ($t) => $t->index('x', 'by_x'));",
          "a(id bigint, x text)",
          { { "a", "the condition whenTableDoesntHaveIndex" } } },
        { "Schema::rename($from, 'b');",
          "a(id bigint, x text)",
          { { "a", "the name $from" }, { "b", "the name $from" } },
          { "a" } },
        { "Schema::rename('b', 'c');", "a(id bigint, x text) c()", { { "c", "" } } },
        { "helper('b'); } }; function helper($name) { Schema::table('a', fn ($t) => $t->text($name)); if (0) {",
          "a(id bigint, x text)",
          { { "a", "the function helper()" } } },
        { "$this->up();", "a()", { { "a", "calls that go on without end" } }, { "a" } },
    };
    for (const auto &[statements, tables, reasons, optional] : cases) {
        // The column x is added ahead of each case, so "a(id bigint, x text)" is the outline of a
        // table on which the case had no certain effect.
        const ORMSchemaInfo schema = parseUp(onTable("$t->text('x');") + statements);
        EXPECT_EQ(outline(schema.tables), tables) << statements.constData();
        for (const auto &[name, reason] : reasons.asKeyValueRange()) {
            // The fallback "-" keeps a table that is not listed apart from one listed without a
            // reason.
            EXPECT_EQ(schema.partlyKnownTables.value(name, "-"), reason.isEmpty() ? "" : reason + " in 1_change.php")
                << statements.constData();
        }
        // Together with the loop this rules out further tables that were put in doubt by mistake.
        EXPECT_EQ(schema.partlyKnownTables.size(), reasons.size()) << statements.constData();
        EXPECT_EQ(schema.optionalTables, optional) << statements.constData();
        // As long as each doubt can be pinned on known tables, a table that no migration mentions
        // can still be judged.
        EXPECT_TRUE(schema.owns("other"));
    }
}

TEST(Eloquent, AcceptsWhatBothOldAndNewReleasesDo)
{
    // Older releases keep what a change() does not mention, newer ones drop it. So x may or may
    // not be nullable and is left out, and z has a default only in one of the two, hence the = ?.
    // For y both give the same column, which is therefore certain.
    const ORMSchemaInfo schema = parseProject(
        "Eloquent",
        { projectFolder(
            { { "database/migrations/2020_01_01_a.php",
                "<?php Schema::create('a', function ($t) { $t->text('x')->nullable(); $t->date('y'); "
                "$t->text('z')->default('z'); });" },
              { "database/migrations/2020_01_02_b.php",
                "<?php " + onTable("foreach (['x', 'y', 'z'] as $each) $t->string($each)->change();") } }) });
    EXPECT_EQ(outline(schema.tables), "a(y varchar(255), z varchar(255) = ?)");
    EXPECT_EQ(schema.partlyKnownTables.keys(), QStringList { "a" });
}

TEST(Eloquent, LeavesOpenWhichTextMySQLMakesOfALongString)
{
    // A MySQL row holds at most 65,535 bytes, so a varchar of that many characters does not fit
    // and may turn into a text type. Which one depends on the server and the character set, and so
    // the type stays unknown. SQLite has no such limit on a declared length.
    const QByteArray create = "<?php Schema::create('a', fn ($t) => $t->string('x', 65535));";
    const QString root = projectFolder({ { "database/migrations/1_a.php", create } });
    EXPECT_EQ(parseProject("Eloquent", { root, {}, mysql }).tables[0].columns[0].dataType, unknownType);
    EXPECT_EQ(parseProject("Eloquent", { root, {}, sqlite }).tables[0].columns[0].dataType, "varchar(65535)");
}

TEST(Eloquent, SaysWhereATableHasAnUnknownName)
{
    // The table created as $names['b'] could be called anything, so a table nobody mentions can no
    // longer be judged. That includes before, which was dropped earlier and may have been made
    // again under the unknown name. c is created and dropped afterwards, so its fate is certain.
    // The second use of the unknown name adds no second note.
    const ORMSchemaInfo schema = parseUp("Schema::drop('before'); Schema::create($names['b'], fn ($t) => $t->id());"
                                         "Schema::table($names['b'], fn ($t) => $t->text($x));"
                                         "Schema::create('c', fn ($t) => $t->id()); Schema::drop('c');");
    EXPECT_FALSE(schema.owns("other"));
    EXPECT_FALSE(schema.owns("before"));
    EXPECT_TRUE(schema.owns("c"));
    EXPECT_EQ(schema.notes.size(), 1);

    // SQL can bring in an unknown name as well, by creating a table or by renaming one. b is
    // created first so that the renames have something to act on; what becomes of it differs by
    // case, so only the start of the outline is compared.
    for (const QByteArray &statement :
         { "DB::unprepared(file_get_contents(__DIR__ . '/schema.sql'));",
           "DB::statement(\"CREATE TABLE {$x} (y int)\");", "DB::statement(\"ALTER TABLE b RENAME TO $x\");",
           "DB::statement(\"RENAME TABLE b TO $x\");" }) {
        const ORMSchemaInfo other = parseUp("Schema::create('b', fn ($t) => $t->id());" + statement);
        EXPECT_FALSE(other.owns("other")) << statement.constData();
        EXPECT_TRUE(outline(other.tables).startsWith("a(id bigint)")) << statement.constData();
        EXPECT_EQ(other.notes.size(), 1);
    }
    // With nothing of the statement readable, the doubt goes to the one table known so far.
    EXPECT_EQ(parseUp("DB::statement($sql);").partlyKnownTables.keys(), QStringList { "a" });
}

TEST(Eloquent, PutsTheConnectionsPrefixBeforeEachTable)
{
    // The default in env() counts only if the variable is missing: DB_PREFIX=z_ replaces 'y_', and
    // DB_PREFIX= with nothing behind it means no prefix. The prefix goes before the target of the
    // foreign key too. The connection mysql has a prefix of its own, m_, which must not be used
    // because the default connection is pgsql.
    const std::tuple<QByteArray, QByteArray, QString> cases[] {
        { "'x_'", "", "x_a(id bigint, b_id bigint; b_id > x_b)" },
        { "env('DB_PREFIX', 'y_')", "", "y_a(id bigint, b_id bigint; b_id > y_b)" },
        { "env('DB_PREFIX', 'y_')", "DB_PREFIX=z_", "z_a(id bigint, b_id bigint; b_id > z_b)" },
        { "env('DB_PREFIX', 'y_')", "DB_PREFIX=", "a(id bigint, b_id bigint; b_id > b)" },
        { "null", "", "a(id bigint, b_id bigint; b_id > b)" },
    };
    for (const auto &[prefix, variables, expected] : cases) {
        const ORMSchemaInfo schema = parseProject(
            "Eloquent",
            { projectFolder({ { ".env", variables },
                              { "config/database.php",
                                "<?php use Illuminate\\Support\\Str; return ['default' => 'pgsql', 'connections' => ["
                                "'mysql' => ['prefix' => 'm_'], 'pgsql' => ['driver' => 'pgsql', 'prefix' => "
                                    + prefix + "]]];" },
                              { "database/migrations/1_a.php",
                                "<?php Schema::create('a', function ($t) { $t->id(); "
                                "$t->foreignId('b_id')->constrained('b'); }); Schema::table('c', fn ($t) => "
                                "$t->userstamps());" } }) });
        EXPECT_TRUE(outline(schema.tables).startsWith(expected)) << outline(schema.tables).toStdString();
        // The part of the expected outline before "a(", so "x_" for the first case and nothing
        // where there is no prefix. Partly known tables and the table migrations must carry it as
        // well.
        const QString written = expected.section("a(", 0, 0);
        EXPECT_EQ(schema.partlyKnownTables.keys(), QStringList { written + 'c' });
        EXPECT_FALSE(schema.owns(written + "migrations"));
    }
}

TEST(Eloquent, KnowsTheNameOfLaravelsOwnTable)
{
    // The setting may be a plain name or an array that holds it under 'table'. Either way that
    // table belongs to the framework and must not be reported as missing in the code.
    for (const QByteArray &name : { "'log'", "['table' => 'log', 'update_date_on_publish' => true]" }) {
        const ORMSchemaInfo schema
            = parseProject("Eloquent",
                           { projectFolder({ { "config/database.php", "<?php return ['migrations' => " + name + "];" },
                                             { "database/migrations/1_a.php",
                                               "<?php Schema::create('a', fn ($t) => $t->id());" } }) });
        EXPECT_FALSE(schema.owns("log"));
        EXPECT_TRUE(schema.owns("other"));
    }
}

TEST(Eloquent, LeavesTheTablesOfSquashedMigrationsOpen)
{
    // The dump tells which tables exist, but not their columns. users is known from it alone and
    // stays partly known; a is created by a migration and gone is dropped by one, so both are
    // settled. The three are written with a schema, backticks and double quotes to cover each way
    // of naming a table. The dump for testing must not count, or other would be listed too.
    const ORMSchemaInfo schema = parseProject(
        "Eloquent",
        { projectFolder(
            { { "database/schema/pgsql-schema.sql",
                "CREATE TABLE public.users (\n);\nCREATE TABLE IF NOT EXISTS `gone` (\n);\nCREATE TABLE \"a\" (\n);" },
              { "database/migrations/1_more.php",
                "<?php Schema::create('a', fn ($t) => $t->id()); Schema::drop('gone');" },
              { "database/schema/testing-schema.sql", "CREATE TABLE other (\n);" } }) });
    EXPECT_EQ(outline(schema.tables), "a(id bigint)");
    EXPECT_EQ(schema.partlyKnownTables.keys(), QStringList { "users" });
    EXPECT_TRUE(schema.owns("gone"));
}

TEST(Eloquent, SaysWhichPackagesMayHaveMadeATable)
{
    // Only packages with an entry for Laravel count, so shop/plain is passed over although it has
    // a migration. laravel/passport has no files in this project, and its tables must be known
    // without them.
    const QByteArray lock = R"({"packages": [{"name": "laravel/passport", "extra": {"laravel": {}}},
                                             {"name": "shop/cart", "extra": {"laravel": {}}}],
                                "packages-dev": [{"name": "shop/plain"}]})";
    // Creating through $this->schema counts, so carts is found. $table->create('a') and
    // DB::table('a') do not act on the schema and must cast no doubt on a. Nor may 3_code_to_a.php
    // of the package, since the project has a migration of the same name but for the number.
    const QByteArray cart = "<?php $this->schema->create('carts', fn ($t) => $t->id()); $table->create('a');";
    const QByteArray key = "<?php Schema::table('users', fn ($t) => $t->text('key')); DB::table('a')->update($x);";
    const ORMSchemaInfo schema = parseProject(
        "Eloquent",
        { projectFolder(
            { { "composer.lock", lock },
              { "vendor/shop/cart/database/migrations/1_carts.php", cart },
              { "vendor/shop/plain/database/migrations/1_others.php", "<?php Schema::create('others');" },
              { "vendor/shop/cart/database/migrations/2_key_to_users.php", key },
              { "vendor/shop/cart/database/migrations/3_code_to_a.php", "<?php Schema::table('a', $add);" },
              { "database/migrations/4_code_to_a.php", "<?php Schema::table('a', fn ($t) => $t->text('code'));" },
              { "database/migrations/1_users.php", "<?php Schema::create('users', fn ($t) => $t->id());" },
              { "database/migrations/1_a.php", "<?php Schema::create('a', fn ($t) => $t->id());" } }) });
    EXPECT_EQ(schema.partlyKnownTables.value("users"), "the migrations of shop/cart, which are not read");
    EXPECT_EQ(schema.partlyKnownTables.value("oauth_clients"),
              "the migrations of laravel/passport, which are not read");
    EXPECT_EQ(schema.partlyKnownTables.value("carts"), "the migrations of shop/cart, which are not read");
    EXPECT_FALSE(schema.partlyKnownTables.contains("a") || schema.partlyKnownTables.contains("others"));
}

TEST(Eloquent, FindsTheMigrationsOfTheProjectsOwnPackages)
{
    // Migrations run in the order of their file names across all folders: 2_b.php creates b with x
    // and y before 3_a.php drops x. Two folders are found through loadMigrationsFrom(), whose path
    // is resolved from the provider's own folder, with and without realpath(). No provider loads
    // plugins/b/migrations or the folder tenant, so their tables a and c are only put in doubt.
    // What lies under tests is ignored altogether, and d appears nowhere.
    const ORMSchemaInfo schema = parseProject(
        "Eloquent",
        { projectFolder({
            { "database/migrations/1_a.php", "<?php Schema::create('a', fn ($t) => $t->id());" },
            { "database/migrations/3_a.php", "<?php Schema::table('b', fn ($t) => $t->dropColumn('x'));" },
            { "database/migrations/tenant/1_c.php", "<?php Schema::create('c', fn ($t) => $t->id());" },
            { "plugins/b/migrations/4_a.php", "<?php Schema::table('a', fn ($t) => $t->text('code'));" },
            { "packages/b/src/Providers/ShopServiceProvider.php",
              "<?php class P { function boot() { $this->loadMigrationsFrom(__DIR__.'/../Database/Migrations'); } }" },
            { "theme/src/ThemeProvider.php", "<?php $this->loadMigrationsFrom(realpath(__DIR__.'/../tables'));" },
            { "theme/tables/5_e.php", "<?php Schema::create('e', fn ($t) => $t->id());" },
            { "packages/b/src/Database/Migrations/2_b.php",
              "<?php Schema::create('b', function ($t) { $t->id(); $t->text('x'); $t->text('y'); });" },
            { "packages/b/tests/Database/Migrations/2_d.php", "<?php Schema::create('d', fn ($t) => $t->id());" },
        }) });
    EXPECT_EQ(outline(schema.tables), "a(id bigint) b(id bigint, y text) e(id bigint)");
    EXPECT_TRUE(schema.owns("other"));
    EXPECT_EQ(schema.partlyKnownTables,
              (QMap<QString, QString> { { "a", "the migrations of plugins/b/migrations, which are not read" },
                                        { "c", "the migrations of database/migrations/tenant, which are not read" } }));
}

TEST(Eloquent, SaysWhereOthersMayHaveMadeAnyTable)
{
    const QByteArray unnamed = "<?php Schema::connection($db)->create($names['roles'], fn ($t) => $t->id());";
    // The package creates a table whose name is not known, which leaves every unmentioned table
    // open. In the last case the project has 1_roles.php, the same name as 2_roles.php but for the
    // number, so the package's file no longer matters.
    const std::tuple<QString, QString, bool> cases[] {
        { "plugins/roles/migrations/2_roles.php", "1_a.php", false },
        { "vendor/shop/roles/migrations/2_roles.php", "1_a.php", false },
        { "vendor/shop/roles/migrations/2_roles.php", "1_roles.php", true }, // copied into the project
    };
    for (const auto &[path, own, owns] : cases) {
        const ORMSchemaInfo schema = parseProject(
            "Eloquent",
            { projectFolder(
                { { "database/migrations/" + own, "<?php Schema::create('a', fn ($t) => $t->id());" },
                  { "composer.lock", R"({"packages": [{"name": "shop/roles", "extra": {"laravel": {}}}]})" },
                  { path, unnamed } }) });
        EXPECT_EQ(schema.owns("roles"), owns) << path << own;
        // A note is expected exactly when roles cannot be judged, so the reader always learns why.
        EXPECT_EQ(schema.notes.isEmpty(), owns) << path << own;
    }
}

TEST(Eloquent, RefusesABrokenProject)
{
    // The first case adds one brace more than parseUp() closes. The second is balanced, but 50,000
    // levels deep, and has to end in a message before the recursion exhausts the stack.
    const std::pair<QByteArray, std::string> cases[] {
        { "if (true) {", "a bracket is never closed" },
        { QByteArray(50'000, '[') + QByteArray(50'000, ']'), "nested too deeply" },
        { "\xff\xfe", "not UTF-8" },
    };
    for (const auto &[statements, message] : cases)
        EXPECT_THAT(failureOf([&] { parseUp(statements); }).toStdString(), HasSubstr(message));
    // The table a from parseUp() is dropped again, and a project without any table is an error,
    // not an empty schema.
    EXPECT_THAT(failureOf([] { parseUp("Schema::drop('a');"); }).toStdString(), HasSubstr("No models found in "));
    // 17 << 20 is 17 MB of spaces, just beyond the limit of 16 MB. The migration does nothing, so
    // the failure can only come from the dump.
    const QString withHugeDump = projectFolder(
        { { "database/schema/a.sql", QByteArray(17 << 20, ' ') }, { "database/migrations/1_a.php", "<?php" } });
    EXPECT_THAT(failureOf([&] { parseProject("Eloquent", { withHugeDump }); }).toStdString(),
                HasSubstr("a.sql: it is larger than 16 MB"));
    EXPECT_THAT(failureOf([] { parseProject("Eloquent", { projectFolder({}) }); }).toStdString(),
                HasSubstr("Schema file not found at "));
}
