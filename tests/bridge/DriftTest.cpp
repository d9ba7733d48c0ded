/*
 * Compares the schema in a project's code with the connected database, from the connect request to
 * the texts that agents and the app receive. The fixture writes a Rails schema that matches its
 * database, and the tests then change the code, the database or the request. Results arrive in two
 * ways: as the reply of the check_drift tool and as notifications collected in announced.
 * outcomes() waits for running checks and empties that list, so each call reports only what came
 * since the one before.
 */
#include "BridgeTest.h"
#include "model/NotificationNames.h"
#include "support/StandInPrisma.h"

namespace {

// Expected both for a database opened in the window and for a request that names no ORM.
const QString noProject = "-32002: No ORM detected. Connect via `brin .` from your project directory.";

class DriftOverTheBridge : public BridgeTest {
protected:
    // create_table adds an id primary key by itself, so this schema has the same three columns as
    // the database and a first check finds no difference. The observers are registered here,
    // before a test connects, because connecting already starts a check.
    DriftOverTheBridge()
    {
        KeyRing::use();
        QDir(root).mkdir("db");
        writeFileAtomically(root + "/db/schema.rb", R"(ActiveRecord::Schema[7.1].define(version: 1) do
  create_table "Users", force: :cascade do |t|
    t.string "email", null: false
    t.integer "age", default: 18
  end
end)");
        drift.observeDriftNotifications();
        notifications().observe(brindleDriftChecked, &handler, [this](const DriftCheckedInfo &info) {
            announced << QString::number(info.driftResult.items.size()) + " in " + info.projectRoot;
        });
        notifications().observe(brindleDriftCheckFailed, &handler,
                                [this](const DriftCheckFailedInfo &info) { announced << info.failure.message(); });
    }

    // configPath is relative to projectRoot. Passing std::nullopt as orm leaves a request that has
    // a project folder but no known ORM.
    CLIConnectRequest requestFor(const TestDatabase &target, std::optional<QString> orm = "Rails") const
    {
        const Connection &server = target.connection;
        return { .type = rawValue(server.type),
                 .host = server.host,
                 .port = server.port,
                 .user = server.user,
                 .password = target.password,
                 .database = server.database,
                 .filePath = server.filePath,
                 .orm = orm,
                 .configPath = "db/schema.rb",
                 .projectRoot = root };
    }

    static void open(const CLIConnectRequest &request)
    {
        EXPECT_EQ(replyTo<CLIConnectResponse>(begin(request)), CLIConnectResponse { true });
    }

    /// Since the last call, once all checks have ended.
    QStringList outcomes()
    {
        // A check that is still running could announce its result after the list was emptied, and
        // the next call would then report it.
        EXPECT_TRUE(eventually([this] { return !drift.isChecking(); }));
        return std::exchange(announced, {});
    }

    const QString root = TestRun::makeFolder();
    // The table is users here and "Users" in the schema file, so the match has to work across
    // upper and lower case.
    const SQLTestDatabase database { DatabaseType::postgresql,
                                     "CREATE TABLE users (id bigserial PRIMARY KEY, email varchar NOT NULL, "
                                     "age integer DEFAULT 18)" };
    QStringList announced;
};

}

TEST_F(DriftOverTheBridge, ChecksOnConnectingAndTellsAgentsWhatHasChangedSince)
{
    CLIConnectRequest request = requestFor(database);
    // RAILS_ENV selects the section of database.yml and appears again in the suggested command;
    // LD_PRELOAD must not appear there.
    request.environmentVariables = { { "RAILS_ENV", "staging" }, { "LD_PRELOAD", "x.so" } };
    open(request);
    // A callable that looks at the project each time it is called. It gives false while there is
    // no database.yml, and true once the staging section names the host far.
    const auto isForeign = drift.projectOf(connections.activeConnection()->id)->isForeign;
    EXPECT_EQ(isForeign(), false);
    QDir(root).mkdir("config");
    writeFileAtomically(root + "/config/database.yml", "staging:\n  url: postgres://far/a");
    EXPECT_EQ(isForeign(), true);
    // The one check that connecting started.
    EXPECT_EQ(outcomes(), QStringList { "0 in " + root });
    EXPECT_EQ(tool("check_drift"), "Schema in sync — Rails matches database (1 tables checked)");
    // The name from the code is shown only while there is a drift result, as the last line of this
    // test confirms.
    EXPECT_EQ(tool("get_schema").section('\n', 0, 0), "users (ORM: Users) — 3 columns, 0 indexes");

    // One difference of each kind: email may now be null, the default of age is 21 against 18 in
    // the file, and note exists only in the database.
    database.query("ALTER TABLE users ALTER email DROP NOT NULL, ALTER age SET DEFAULT 21, ADD note text");
    EXPECT_EQ(tool("check_drift"),
              "Drift detected: 3 differences\n"
              "1. [DB_ONLY] Users.note — Column in database, not in code (database=note text)\n"
              "2. [DEFAULT_MISMATCH] Users.age — default (code=18, database=21)\n"
              "3. [NULLABLE_MISMATCH] Users.email — nullable (code=not null, database=nullable)\n"
              "Suggested fix: RAILS_ENV=staging rails db:migrate");
    // Checks that a tool asks for are announced too: first the one in sync, then the one with
    // three differences.
    EXPECT_EQ(outcomes(), (QStringList { "0 in " + root, "3 in " + root }));

    // Takes back the three changes and adds zones. The schema file mentions that table only in the
    // comment that Rails leaves for a table it cannot dump, so zones is listed as not fully
    // compared instead of as a difference, and the count stays at one table.
    database.query(
        "ALTER TABLE users ALTER email SET NOT NULL, ALTER age SET DEFAULT 18, DROP note; CREATE TABLE zones (a int)");
    writeFileAtomically(root + "/db/schema.rb",
                        *readFile(root + "/db/schema.rb") + "\n# Could not dump table \"zones\"");
    EXPECT_EQ(tool("check_drift"),
              "Schema in sync — Rails matches database (1 tables checked)\n"
              "Not fully compared, because not all of their definition can be read from your code: zones\n"
              "What only your database has of these tables is not reported.");

    // A check that fails also drops the last result, so an old comparison is not shown as if it
    // still held.
    QFile::remove(root + "/db/schema.rb");
    EXPECT_TRUE(tool("check_drift").startsWith("-32003: Schema file not found at "));
    EXPECT_FALSE(drift.lastDriftResult());
    EXPECT_EQ(tool("get_schema").section('\n', 0, 0), "users — 3 columns, 0 indexes");
}

TEST_F(DriftOverTheBridge, AnnouncesOnlyTheNewestCheckAndNeverComparesWithAnotherDatabase)
{
    open(requestFor(database));
    // Clears away the check that connecting started, so that only the two refreshes below count.
    outcomes();
    // The second request overtakes the first, and two requests lead to a single announcement.
    notifications().post(brindleDriftRefreshRequested);
    notifications().post(brindleDriftRefreshRequested);
    EXPECT_EQ(outcomes(), QStringList { "0 in " + root });

    const SQLTestDatabase other(DatabaseType::sqlite);
    // Opened in the window, without a project. The project of the connection before must not be
    // compared with this database.
    openInWindow(other);
    EXPECT_EQ(tool("check_drift"), noProject);
    notifications().post(brindleDriftRefreshRequested);
    EXPECT_EQ(outcomes(), QStringList { "Not connected to database" });

    // With a configPath but no ORM, connecting announces nothing. Without either, it announces
    // that the folder holds no project.
    CLIConnectRequest plain = requestFor(database, std::nullopt);
    open(plain);
    EXPECT_EQ(tool("check_drift"), noProject);
    EXPECT_EQ(outcomes(), QStringList());
    plain.configPath.reset();
    open(plain);
    EXPECT_EQ(
        outcomes(),
        QStringList { "There is no ORM project right in " + root + ". Run brin in the folder of the project itself." });
}

TEST_F(DriftOverTheBridge, TellsAgentsWhereNothingWasCompared)
{
    // The settings name only elsewhere, while the only model belongs to shop and the database has
    // just users. Nothing overlaps, and the reply has to say so instead of reporting a schema in
    // sync.
    writeFileAtomically(root + "/settings.py", "INSTALLED_APPS = ['elsewhere']");
    QDir(root).mkdir("shop");
    writeFileAtomically(root + "/shop/models.py", "class Order(models.Model): pass");
    open(requestFor(database, "Django"));
    EXPECT_EQ(tool("check_drift"),
              "Nothing was compared: the database has none of the tables in the code\n"
              "1 table belongs to a package and was not compared\n"
              "The settings name none of your apps, so a table that your database lacks is not reported.");
}

TEST_F(DriftOverTheBridge, NamesAFixThatCanBeRunAsItStands)
{
    writeFileAtomically(root + "/user.ts", "@Entity('users') class User { @PrimaryColumn() id: string }");
    // The lock file decides the package manager in the command, here pnpm exec. The path after -d
    // is the configPath that requestFor() always sets.
    writeFileAtomically(root + "/pnpm-lock.yaml", "");
    open(requestFor(database, "TypeORM"));
    EXPECT_EQ(tool("check_drift").section('\n', -1),
              "Suggested fix: pnpm exec typeorm migration:generate -d 'db/schema.rb' 'db/migrations/DriftFix'");
}

TEST_F(DriftOverTheBridge, AsksPrismaAndStopsItForTheNextProject)
{
    // The program prints one statement and exits with 2, which the check below expects to be
    // reported as drift, with the statement as its SQL.
    const StandInPrisma prisma("say('DROP TABLE a;'); exit(2)");
    // Agrees at once, so no check waits for a user.
    drift.setConsentPrompt([](ResolvedPrismaCLI, std::stop_token, Asker) -> QCoro::Task<bool> { co_return true; });
    open(requestFor(SQLTestDatabase(DatabaseType::sqlite), "Prisma"));
    EXPECT_EQ(outcomes(), QStringList { "Prisma Drift currently supports PostgreSQL only." });

    CLIConnectRequest request = requestFor(database, "Prisma");
    request.projectRoot = prisma.root;
    // Without a context the reply gives this reason, with the user and password in the address
    // replaced by ***.
    request.prismaContextError = "Cannot use postgres://ann:s3cret@db/shop";
    open(request);
    EXPECT_EQ(tool("check_drift"), "-32003: Cannot use postgres://***@db/shop");

    // The error text is still set, but a context that is present takes precedence over it.
    request.prismaContext = prisma.context;
    open(request);
    outcomes();
    EXPECT_EQ(tool("check_drift"),
              "Prisma detected schema drift\nPrisma CLI 7.10.0\nSchema: " + prisma.context.schemaPath
                  + "\nDefault PostgreSQL schema: sales\nScope: " + PrismaDriftReport::scope
                  + "\nReview only — Brindle did not execute this SQL.\n```sql\nDROP TABLE a;\n```");
    outcomes();

    // A program that never ends by itself, so the next check runs until something stops it.
    prisma.writeProgram("setInterval(() => {}, 1000)");
    SocketCall overtaken = beginTool("check_drift");
    // The count includes the calls of the earlier checks. Waiting for the ninth makes sure that
    // the endless program has been started before the project changes.
    ASSERT_TRUE(eventually([&prisma] { return prisma.calls().size() == 9; }));
    // Connecting with another project cancels the running check. Its caller gets an error, and
    // only the check of the new project is announced.
    open(requestFor(database));
    EXPECT_EQ(textOf(std::move(overtaken)), "-32003: The operation was cancelled.");
    EXPECT_EQ(outcomes(), QStringList { "0 in " + root });
}

TEST_F(DriftOverTheBridge, EntersFixSignalsInTheAuditLogOnceThereIsAProject)
{
    // Sent before any project is known, so it must leave no trace in the log.
    notifications().post(brindleFixRequested, {});
    open(requestFor(database));
    outcomes();
    notifications().post(brindleFixRequested, { "us\"ers" });
    const QString log = readFile(QDir::homePath() + "/.brindle/fix-audit.log").value();
    // Only the first word of the file is cut off. The rest has to equal one entry up to its line
    // end, so an entry for the earlier signal would make this fail. The quote in the table name is
    // written escaped.
    EXPECT_EQ(log.section(' ', 1), R"(signal=fixTable(tableName: "us\"ers") orm=Rails project=)" + root + '\n');
}
