/*
 * Checks how a Drizzle project becomes tables, and how the PostgreSQL DDL parser reads plain SQL
 * text. Projects are written to disk and run either with the real drizzle-kit, linked in above
 * them, or with a small script in its place that prints or fails as a test demands. The
 * configuration leads to a schema path, the kit exports that schema as SQL, and the tables read
 * from it are compared in the short notation of outline(). Failures are compared by their message.
 * Tests that set environment variables unset them again, since the process has only one
 * environment.
 */
#include "Declarations.h"
#include "StoredProject.h"
#include "drift/check/drizzle/DrizzleKitExporter.h"
#include "drift/check/drizzle/PostgreSQLDDLParser.h"

using testing::HasSubstr;

namespace {

using Files = QList<std::pair<QString, QByteArray>>;

/// With the real drizzle-kit in the folder above it, as in a workspace.
QString projectWithKit(Files files)
{
    // The list is a copy, so the caller's paths stay as they are. With app/ in front of each,
    // node_modules ends up beside the project and the kit has to be found by looking upwards.
    for (auto &file : files)
        file.first.prepend("app/");
    const QString workspace = projectFolder(files);
    QFile::link(qEnvironmentVariable("NPM_PACKAGES"), workspace + "/node_modules");
    return workspace + "/app";
}

/// For what the real one cannot be made to do. `exporting` is JavaScript.
QString projectWithStandIn(const QByteArray &exporting, Files files = { { "schema.ts", "" } })
{
    // The code is pasted between the braces of the if, so it runs for the export command alone. A
    // test can close the brace in its own text and add an else branch, as the one for version
    // 0.30.0 does.
    return projectFolder(
        files
        + Files { { "node_modules/drizzle-kit/package.json", R"({"bin": "./bin.cjs"})" },
                  { "node_modules/drizzle-kit/bin.cjs", "if (process.argv[2] == 'export') {" + exporting + "}" } });
}

// The configuration named here need not exist: a project with just a schema.ts gets as far as the
// kit all the same.
std::string failureIn(const QString &root)
{
    return failureOf([&] { parseProject("Drizzle", { root, "drizzle.config.ts" }); }).toStdString();
}

}

TEST(Drizzle, ShowsNoDriftAndThenExactlyEachChange)
{
    const QString stored = TestRun::sourceFolder() + "/tests/drift/check/projects/drizzle/";
    const QString root = projectWithKit({ { "drizzle.config.ts", *readFile(stored + "drizzle.config.ts") },
                                          { "src/tables.ts", *readFile(stored + "src/tables.ts") } });
    // The set-up runs as one transaction.
    const QString sql = wait(DrizzleKitExporter::exportSQL("src/tables.ts", { root })).sql.remove(" CONCURRENTLY");
    // The auth schema and its table are made by hand and come first, so that the exported
    // statements find them.
    const StoredProject project("Drizzle", { root, "drizzle.config.ts" },
                                "CREATE SCHEMA auth; CREATE TABLE auth.users (id uuid PRIMARY KEY); " + sql);
    EXPECT_EQ(project.declared.schemaFilePath, "./src/tables.ts");
    // Holds only while NPM_PACKAGES has a 0.31 release of the kit; moving to another minor version
    // means changing this line.
    EXPECT_TRUE(project.declared.sourceVersion->startsWith("0.31."));
    project.expectNoDrift();
    // An index whose condition differs counts as one missing on each side, not as a changed one. A
    // new table in the schema other is no drift, while one in billing, which the project uses, is.
    project.expectEach({
        { "CREATE SCHEMA other; CREATE TABLE other.users (id integer)", {} },
        { "CREATE TABLE billing.stray (id integer)", { "billing.stray table stray missingInCode" } },
        { R"(ALTER TABLE "Samples" DROP exact)", { "public.Samples column exact missingInDB" } },
        { R"(ALTER TABLE "Samples" ALTER code TYPE char(3))", { "public.Samples column code type" } },
        { R"(ALTER TABLE "Samples" ALTER number SET GENERATED ALWAYS)", { "public.Samples column number generation" } },
        { R"(ALTER TABLE "Samples" ALTER sizes SET DEFAULT ARRAY[1,3])", { "public.Samples column sizes default" } },
        { "ALTER TABLE users ALTER email DROP NOT NULL", { "public.users column email nullable" } },
        { "ALTER TYPE billing.currency ADD VALUE 'CHF'", { "billing.orders column currency enum values" } },
        { "DROP INDEX users_lower_email", { "public.users index lower(email) missingInDB" } },
        { "DROP INDEX billing.orders_open; CREATE INDEX ON billing.orders (shop) WHERE status = 'open'",
          { "billing.orders index shop missingInDB", "billing.orders index shop missingInCode" } },
        { "ALTER TABLE order_users DROP CONSTRAINT of_order",
          { "public.order_users foreignKey shop, number missingInDB" } },
        { "ALTER TABLE profiles ADD UNIQUE (id)", {} },
        { "CREATE TABLE auth.people (id uuid PRIMARY KEY); "
          "ALTER TABLE profiles DROP CONSTRAINT profiles_id_users_id_fk, ADD FOREIGN KEY (id) REFERENCES auth.people",
          { "public.profiles foreignKey id target" } },
    });
}

TEST(Drizzle, TellsWhyTheRealKitGivesNothingToCompare)
{
    EXPECT_THAT(failureIn(projectWithKit({ { "schema.ts", "import './gone';" } })),
                testing::AllOf(HasSubstr("drizzle-kit export failed: "), HasSubstr("./gone")));
}

TEST(Drizzle, NamesTheModuleThatIsMissingAfterLongImports)
{
    // m0 requires m1 and so on up to m100, which asks for a module that is not there. Node lists
    // the chain of requiring modules under its error, so the cause has to survive while the middle
    // of the list, such as m50.js, is left out.
    Files files { { "schema.ts", "" }, { "m100.js", "require('./gone')" } };
    for (int number = 0; number < 100; ++number)
        files.append({ QString("m%1.js").arg(number), QString("require('./m%1.js')").arg(number + 1).toUtf8() });
    const std::string failure = failureIn(projectWithStandIn("require('../../m0.js')", files));
    EXPECT_THAT(failure, HasSubstr("Cannot find module './gone'"));
    EXPECT_THAT(failure, testing::Not(HasSubstr("m50.js")));
}

TEST(Drizzle, NamesColumnsByTheCasingOfTheConfiguration)
{
    const QByteArray configuration = "export default { schema: 'schema.ts', casing: 'snake_case' }";
    const QByteArray schema = "import { pgTable, text } from 'drizzle-orm/pg-core';\n"
                              "export const users = pgTable('users', { firstName: text(), lastName: text('Last') });";
    const QString root = projectWithKit({ { "drizzle.config.ts", configuration }, { "schema.ts", schema } });
    // firstName has no name of its own and becomes first_name, while 'Last' is given as a name and
    // the casing leaves it alone. The ? marks a column that may be null.
    EXPECT_EQ(outline(parseProject("Drizzle", { root }).tables), "users(first_name text?, Last text?)");
    // Reading a project must not leave its own files in the folder. The link to node_modules is
    // not listed because it lies one level higher.
    EXPECT_EQ(QDir(root).entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
              (QStringList { "drizzle.config.ts", "schema.ts" }));

    EXPECT_THAT(
        failureIn(projectWithKit({ { "drizzle.config.ts", configuration }, { "schema.ts", "import './gone';" } })),
        HasSubstr("./gone"));

    const QByteArray other = "export default { schema: 'schema.ts', introspect: { casing: 'preserve' } }";
    EXPECT_EQ(
        outline(parseProject("Drizzle", { projectWithKit({ { "drizzle.config.ts", other }, { "schema.ts", schema } }) })
                    .tables),
        "users(firstName text?, Last text?)");
}

TEST(Drizzle, FindsTheSchemaOrSaysWhatIsMissing)
{
    const QByteArray exporting = "console.log(`CREATE TABLE \"${process.argv[4]}\" ()`)";
    const QString root = projectWithStandIn(exporting, { { "schema.ts", "" }, { "src/db/schema.ts", "" } });
    // Without the configuration a schema is searched for, and src/db/schema.ts wins over the one
    // in the root. A schema file that is named outright is used as it is.
    EXPECT_EQ(outline(parseProject("Drizzle", { root, "drizzle.config.ts" }).tables), "--schema=src/db/schema.ts()");
    EXPECT_EQ(outline(parseProject("Drizzle", { root, "schema.ts" }).tables), "--schema=schema.ts()");
    EXPECT_THAT(failureOf([&] { parseProject("Drizzle", { root, "schema.ts", DatabaseType::mysql }); }).toStdString(),
                HasSubstr("supports PostgreSQL only"));

    // The path is computed, but the literal in new URL() is enough: './schema.ts' is resolved
    // against the folder of the configuration, which gives db/schema.ts.
    const QString computed = projectWithStandIn(
        exporting,
        { { "db/drizzle.config.ts",
            "const path = relative(cwd(), fileURLToPath(new URL('./schema.ts', import.meta.url)))\n"
            "export default { schema: path, tablesFilter: ['shop_*', '!shop_old'],"
            " migrations: { table: 'shop_log', schema: 'public' } }" },
          { "db/schema.ts", "" } });
    const ORMSchemaInfo filtered = parseProject("Drizzle", { computed, "db/drizzle.config.ts" });
    EXPECT_EQ(filtered.schemaFilePath, computed + "/db/schema.ts");
    // shop_new matches shop_*. So does shop_old, but the entry with ! takes it out; shop_log is
    // the table of the migrations themselves, and other matches no entry.
    EXPECT_TRUE(filtered.owns("shop_new"));
    for (const char *name : { "shop_old", "shop_log", "other" })
        EXPECT_FALSE(filtered.owns(name)) << name;

    // Neither file is called drizzle.config.ts, yet both count as configurations: the kit gets the
    // path written in them, not their own. It gets a.ts without db/ in front, and the file does
    // not have to exist.
    const QString live
        = projectWithStandIn(exporting,
                             { { "db/live.ts", "export default { dbCredentials: {}, schema: 'a.ts' }" },
                               { "live.config.ts", "import 'drizzle-kit'; let a = { schema: 'b.ts' }" } });
    EXPECT_EQ(outline(parseProject("Drizzle", { live, "db/live.ts" }).tables), "--schema=a.ts()");
    EXPECT_EQ(outline(parseProject("Drizzle", { live, "live.config.ts" }).tables), "--schema=b.ts()");

    // No project here has a usable kit, so the messages about schema and casing show that the
    // configuration is judged before the kit is looked for. In the last case bin leads out of the
    // package to a schema.ts that does exist, and it is still not accepted.
    const std::pair<Files, std::string> cases[] {
        { {}, "Schema file not found at " },
        { { { "drizzle.config.ts", "export default { schema: ['a.ts'] }" } }, "schema arrays are not supported" },
        { { { "drizzle.config.ts", "export default { schema: `${folder}/a.ts` }" } },
          "must contain a literal schema path" },
        { { { "drizzle.config.ts", "export default { schema: 'a.ts', casing: CASING }" } },
          "must contain a literal casing" },
        { { { "schema.ts", "" } }, "Project-local drizzle-kit was not found" },
        { { { "schema.ts", "" }, { "node_modules/drizzle-kit/package.json", R"({"bin": "../../schema.ts"})" } },
          "Project-local drizzle-kit was not found" },
    };
    for (const auto &[files, message] : cases)
        EXPECT_THAT(failureIn(projectFolder(files)), HasSubstr(message));
}

TEST(Drizzle, RunsTheKitUnderTheProjectsOwnEnvironment)
{
    // A variable that is not set prints as undefined. That is how the test sees that NODE_ENV of
    // the running process is held back, while the one in the project's variables arrives.
    const QString root = projectWithStandIn("console.log(`CREATE TABLE \"${process.env.NODE_ENV}\" ()`)");
    ORMProject project { root, "schema.ts" };
    qputenv("NODE_ENV", "started");
    EXPECT_EQ(outline(parseProject("Drizzle", project).tables), "undefined()");
    project.variables.insert("NODE_ENV", "production");
    EXPECT_EQ(outline(parseProject("Drizzle", project).tables), "production()");
    qunsetenv("NODE_ENV");
}

TEST(Drizzle, KeepsCredentialsFromTheKitAndOutOfItsErrors)
{
    // All four have the same value, so the name alone decides what the kit may see. X_password
    // shows that lower case is held back as well.
    const QByteArrayList variables { "X_DATABASE_NAME", "X_DATABASE_PRIVATE_URL", "X_password", "X_TOKEN" };
    for (const QByteArray &name : variables)
        qputenv(name, "1");
    EXPECT_EQ(
        failureIn(projectWithStandIn("console.error(Object.keys(process.env).filter(n => /^X_/.test(n)).join())")),
        "drizzle-kit export failed: X_DATABASE_NAME");
    for (const QByteArray &name : variables)
        qunsetenv(name);

    // The password lies across the cut.
    EXPECT_THAT(
        failureIn(projectWithStandIn("console.error('pg://me:hunter22@x@host ' + '.'.repeat(980)); process.exit(1)")),
        testing::StartsWith("drizzle-kit export failed: pg://***@host ."));
    // 1600 characters of progress precede the error and a stack frame follows it. The end of the
    // output has to be kept, but without the frame.
    EXPECT_THAT(failureIn(projectWithStandIn(
                    "console.error('loading\\n'.repeat(200) + 'Error: no X\\n    at env (x.ts:1)'); process.exit(1)")),
                testing::EndsWith("loading\nError: no X"));
    EXPECT_EQ(failureIn(projectWithStandIn("process.stdout.write(Buffer.from([255]))")),
              "drizzle-kit returned invalid UTF-8 output.");
    EXPECT_EQ(failureIn(projectWithStandIn("console.log('loaded')")), "drizzle-kit export failed: loaded");
    EXPECT_EQ(failureIn(projectWithStandIn("process.exit(1) } else { console.log('drizzle-kit: v0.30.0')")),
              "drizzle-kit 0.30.0 cannot export a schema. Update it in this project to 0.30.1 or newer.");
    EXPECT_EQ(failureIn(projectWithStandIn("console.log()")), "drizzle-kit returned an empty schema export.");
}

TEST(PostgreSQLDDLParser, ReadsWhatOtherVersionsOfTheKitWrite)
{
    // The semicolons in the line comment, the nested block comment and the $$ string must not end
    // a statement. Unquoted T becomes t while "A" keeps its case, and DEFAULT NULL counts as no
    // default. The type mood is created after the table that uses it and still resolves to
    // public.mood. INCLUDE and WITH leave no trace in the index.
    const std::pair<QString, QString> cases[] {
        { "create table if not exists public.T (-- a; b\r\nid serial, /* /* ; */ */ x text DEFAULT NULL UNIQUE, "
          "PRIMARY KEY(id))",
          "t(id serial = autoincrement, x text?; unique x)" },
        { "CREATE ROLE r; CREATE TABLE b.t (x mood[] DEFAULT $$;$$ NOT NULL); CREATE TYPE mood AS ENUM(); CREATE TABLE "
          "a.u ()",
          "u() t(x public.mood[] = $$;$$)" },
        { R"(CREATE TABLE t ("A" numeric( 10 , 2 ), FOREIGN KEY ("A") REFERENCES t("A"));
             CREATE UNIQUE INDEX IF NOT EXISTS i ON ONLY t (abs( "A" )) INCLUDE ("A") WITH (fillfactor=50))",
          R"(t(A numeric(10,2)?; unique abs("A"); A > t))" },
    };
    for (const auto &[sql, expected] : cases)
        EXPECT_EQ(outline(PostgreSQLDDLParser::parseSchema(sql)), expected) << sql;
}

TEST(PostgreSQLDDLParser, RefusesWhatItDoesNotUnderstand)
{
    const QString table = "CREATE TABLE t (id integer); ", invalid = "Invalid PostgreSQL DDL: ";
    const QString unsupported = "Unsupported PostgreSQL DDL in Drizzle export: ";
    // An unsupported statement is quoted up to 240 characters: DROP TABLE with its space takes 11,
    // which leaves 229 of the 300 x. The 100,000 open parentheses must end in a message and not
    // exhaust the stack. SET and CREATE TYPE are accepted, so the first case fails only for want
    // of a table.
    const std::pair<QString, QString> cases[] {
        { "SET x = 1; CREATE TYPE e AS ENUM('a')", "The Drizzle export contains no PostgreSQL tables." },
        { table + "COMMENT ON TABLE t IS 'cut", "Unterminated PostgreSQL string literal." },
        { table + "/* cut", "Unterminated PostgreSQL block comment." },
        { "CREATE TABLE t (id integer DEFAULT " + QString(100'000, '('),
          "Unterminated PostgreSQL parenthesized expression." },
        { "DROP TABLE " + QString(300, 'x'), unsupported + "DROP TABLE " + QString(229, 'x') },
        { "CREATE TYPE p AS (x integer)", unsupported + "CREATE TYPE p AS (x integer)" },
        { table + "ALTER TABLE t ADD CONSTRAINT k PRIMARY KEY(id)",
          unsupported + "ALTER TABLE t ADD CONSTRAINT k PRIMARY KEY(id)" },
        { "CREATE TABLE t (CONSTRAINT x EXCLUDE (id WITH =))", unsupported + "CONSTRAINT x EXCLUDE (id WITH =)" },
        { table + table, invalid + "Duplicate table public.t" },
        { "CREATE TABLE t (id NOT NULL)", invalid + "id NOT NULL" },
        { "CREATE INDEX i ON t (id)", invalid + "CREATE INDEX i ON t (id)" },
        { table + "ALTER TABLE t ADD CONSTRAINT k FOREIGN KEY (id) REFERENCES t(x)",
          invalid + "Foreign key k references a missing target column" },
    };
    for (const auto &[sql, message] : cases)
        EXPECT_EQ(failureOf([&] { PostgreSQLDDLParser::parseSchema(sql); }), message);
}
