#include "Declarations.h"
#include "StoredProject.h"

using enum DatabaseType;
using testing::HasSubstr;

namespace {

ORMSchemaInfo parseFile(const QByteArray &content)
{
    return parseProject("Eloquent", { projectFolder({ { "database/migrations/1_change.php", content } }) });
}

/// Behind the creation of a table `a` with a column `id`.
ORMSchemaInfo parseUp(const QByteArray &statements)
{
    return parseFile("<?php return new class extends Migration { protected $name = 'b'; function up() {\n"
                     "Schema::create('a', fn ($table) => $table->id());\n"
                     + statements + "} };");
}

QByteArray onTable(const QByteArray &statements) { return "Schema::table('a', function ($t) { " + statements + " });"; }

}

using EloquentProject = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(EloquentProject);

TEST_P(EloquentProject, ShowsNoDriftAndThenExactlyEachChange)
{
    const StoredProject project("Eloquent", "eloquent", GetParam());
    project.expectNoDrift();
    project.expectEach({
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

TEST(Eloquent, ReplaysWhatAMigrationDoes)
{
    const std::pair<QByteArray, QString> cases[] {
        { onTable("$t->text('x')->nullable()->default('y'); $t->string('x')->change();"),
          "a(id bigint, x varchar(255))" },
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
        { "if (app()->isLocal()) { DB::table('a')->insert([]); } DB::statement('DROP TABLE a');", "a(id bigint)" },
    };
    for (const auto &[statements, expected] : cases)
        EXPECT_EQ(outline(parseUp(statements).tables), expected) << statements.constData();
    EXPECT_EQ(outline(parseFile("<?php Schema::create('a', function ($t) { $t->id(); });").tables), "a(id bigint)");
}

TEST(Eloquent, DoesNotAnswerForTablesThatItKnowsOnlyInPart)
{
    const std::pair<QByteArray, bool> casesAndWhetherOthersCount[] {
        { "Schema::table('b', fn ($t) => $t->text('x'));", true },
        { "Schema::connection('logs')->create('b', fn ($t) => $t->id());", true },
        { "if (config('b.on')) { Schema::create('b', fn ($t) => $t->id()); }", true },
        { "Schema::create($names['b'], fn ($t) => $t->id()); Schema::table($names['b'], fn ($t) => $t->text($x));",
          false },
    };
    for (const auto &[statements, othersCount] : casesAndWhetherOthersCount) {
        const ORMSchemaInfo schema = parseUp(statements);
        EXPECT_EQ(outline(schema.tables), "a(id bigint)") << statements.constData();
        EXPECT_EQ(schema.partlyKnownTables.contains("b"), othersCount) << statements.constData();
        EXPECT_EQ(schema.owns("other"), othersCount) << statements.constData();
        EXPECT_EQ(schema.notes.isEmpty(), othersCount) << statements.constData();
    }
}

TEST(Eloquent, LeavesOutATableWhoseChangesItCannotKnow)
{
    const std::pair<QByteArray, QString> cases[] {
        { "function ($t) { foreach (['x', $y] as $name) { $t->text($name); } }", "the name $name" },
        { "fn ($t) => $t->userstamps()", "the call userstamps()" },
        { "fn ($t) => Audit::addColumns($t)", "code that is handed $t" },
        { "function ($t) { if (config('x')) { $t->text('x'); } }", "the condition (config('x'))" },
        { "[$this, 'change']", "the callback [$this, 'change']" },
    };
    for (const auto &[callback, reason] : cases) {
        const ORMSchemaInfo schema
            = parseUp("Schema::create('b', fn ($t) => $t->id()); Schema::table('b', " + callback + ");");
        EXPECT_EQ(outline(schema.tables), "a(id bigint)");
        EXPECT_EQ(schema.partlyKnownTables.value("b"), reason + " in 1_change.php");
    }
}

TEST(Eloquent, LeavesTheTablesOfSquashedMigrationsOpen)
{
    const ORMSchemaInfo schema = parseProject(
        "Eloquent",
        { projectFolder(
            { { "database/schema/pgsql-schema.sql",
                "CREATE TABLE public.users (\n);\nCREATE TABLE IF NOT EXISTS `gone` (\n);\nCREATE TABLE \"a\" (\n);" },
              { "database/migrations/1_more.php",
                "<?php Schema::create('a', fn ($t) => $t->id()); Schema::drop('gone');" } }) });
    EXPECT_EQ(outline(schema.tables), "a(id bigint)");
    EXPECT_EQ(schema.partlyKnownTables.keys(), QStringList { "users" });
    EXPECT_TRUE(schema.owns("gone"));
}

TEST(Eloquent, RefusesWhatItCannotKnow)
{
    const std::pair<QByteArray, std::string> cases[] {
        { "if (config('x')) { Schema::drop('a'); }",
          "cannot safely resolve the condition (config('x')) in 1_change.php" },
        { "Schema::rename('a', name());", "the name name()" },
        { "foreach ($all as $each) Schema::table($each, fn ($t) => $t->softDeletes());", "the name $each" },
        { "$this->up();", "calls that go on without end" },
        { "if (true) {", "a bracket is never closed" },
        { QByteArray(50'000, '[') + QByteArray(50'000, ']'), "nested too deeply" },
        { "\xff\xfe", "not UTF-8" },
    };
    for (const auto &[statements, message] : cases)
        EXPECT_THAT(failureOf([&] { parseUp(statements); }).toStdString(), HasSubstr(message));
    EXPECT_THAT(failureOf([] { parseUp("Schema::drop('a');"); }).toStdString(), HasSubstr("No models found in "));
    const QString withHugeDump = projectFolder(
        { { "database/schema/a.sql", QByteArray(17 << 20, ' ') }, { "database/migrations/1_a.php", "<?php" } });
    EXPECT_THAT(failureOf([&] { parseProject("Eloquent", { withHugeDump }); }).toStdString(),
                HasSubstr("a.sql: it is larger than 16 MB"));
    EXPECT_THAT(failureOf([] { parseProject("Eloquent", { projectFolder({}) }); }).toStdString(),
                HasSubstr("Schema file not found at "));
}
