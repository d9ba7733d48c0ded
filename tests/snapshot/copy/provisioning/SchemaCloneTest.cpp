/*
 * Clones the schema of one real PostgreSQL database into another and checks what arrives, what
 * stays behind and how failures read. Most tests build a source with SQL, take a new database on a
 * second server, run cloneSchemaIntoLocalServer and then query the copy; the container tests go
 * through cloneSchemaIntoDockerDestination instead. The shop schema is the common probe, and
 * expectEmptyShopIn shows that its definitions came without its row. Cloning runs asynchronously:
 * wait brings it to its end, and failureOf turns an error into text that is empty on success.
 */
#include "snapshot/copy/provisioning/clone/SchemaClone.h"

#include "support/SnapshotDestinations.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/clone/SchemaDump.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "support/ContainerEngine.h"
#include "support/PasswordThief.h"

#include <QTimer>

using namespace std::chrono_literals;
using PostgreSQLServer::query;
using testing::HasSubstr;

namespace {

// The inserted row uses up id 1 of the sequence, so a copy that hands out 1 again has begun its
// own count. The umlaut and ß in the default would show a wrong encoding on the way.
const QString shop = R"(CREATE SCHEMA shop;
                        CREATE TABLE shop.orders (id serial PRIMARY KEY, note text DEFAULT 'Größe');
                        INSERT INTO shop.orders DEFAULT VALUES;)";

/// For a role that no new server has.
const QString policy
    = R"(CREATE ROLE "o'clerk\ %1"; CREATE POLICY own ON shop.orders TO "o'clerk\ %1", pg_monitor USING (true);)";

// Leaves the other members at their defaults, so there is no watcher and no callback unless a test
// sets them on the result.
SnapshotPostgreSQLEndpoint endpointOf(const TestDatabase &database)
{
    return { database.connection, database.password };
}

/// Whether a session waits for a lock on this table.
bool isAwaited(const TestDatabase &database, const QString &table)
{
    // pg_locks lists tables by oid. The cast looks the oid up in the database of this session and
    // raises an error when the table does not exist.
    return query(database, "SELECT count(*) FROM pg_locks WHERE NOT granted AND relation = '" + table + "'::regclass")
        != "0";
}

/// The argument lists of all processes, as every user of the machine can see them, for as long as it lives.
struct ArgumentWatch {
    // Samples on the event loop, so it sees processes only while a test waits there, and one that
    // lives for less than 100 ms may slip through. A test that relies on text being absent should
    // therefore also look for text that must be present.
    ArgumentWatch()
    {
        timer.callOnTimeout([this] {
            // Entries that begin with a digit are the process ids; the rest of /proc is left out.
            for (const QString &pid : QDir("/proc").entryList({ "[1-9]*" }, QDir::Dirs, QDir::NoSort)) {
                // A process may end between the listing and this line; opening then fails and it
                // is skipped. Arguments are separated by zero bytes, and with spaces in their
                // place a search can span two neighbours, such as a container's name and the
                // program run in it.
                if (QFile file("/proc/" + pid + "/cmdline"); file.open(QIODevice::ReadOnly))
                    seen << file.readAll().replace('\0', ' ');
            }
        });
        timer.start(100ms);
    }

    // Finds the text anywhere in a command line, also in those of processes that have ended since.
    bool saw(const QString &text) const
    {
        return std::ranges::any_of(seen,
                                   [bytes = text.toUtf8()](const QByteArray &line) { return line.contains(bytes); });
    }

    // A set, since a long-lived process is sampled many times with the same line. It is declared
    // before the timer and so destroyed after it: no tick can reach a dead set.
    QSet<QByteArray> seen;
    QTimer timer;
};

// Leaves a row behind, so it holds once per destination: a second call would count 1 instead of 0.
void expectEmptyShopIn(const ProvisionedSnapshotDestination &destination)
{
    EXPECT_EQ(queryIn(destination, "SELECT count(*) FROM shop.orders"), "0");
    // Id 1 joined with the default note gives "1Größe". Had the sequence's position been copied,
    // the id would be 2.
    EXPECT_EQ(queryIn(destination, "INSERT INTO shop.orders DEFAULT VALUES RETURNING id || note"), "1Größe");
}

}

// Goes through one destination three times: a clone that succeeds, a second that meets the tables
// of the first, and one without the source's password.
TEST(SchemaClone, BringsTheDefinitionsButNoRowsOwnersOrSubscriptions)
{
    TestDatabase source = PostgreSQLServer::createDatabase(shop + "CREATE PUBLICATION everything FOR ALL TABLES");
    // With connect = false and no slot, the server creates the subscription without contacting a
    // publisher.
    query(
        source,
        "CREATE SUBSCRIPTION feed CONNECTION 'password=hidden' PUBLICATION p WITH (connect = false, slot_name = NONE)");
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());
    // The destination already has the schema, as a new database has public. The clone must accept
    // that, while a table that exists is an error further down.
    queryIn(destination, "CREATE SCHEMA shop");

    // Neither a name that looks like a connection string nor the user's own variables lead anywhere else.
    const QString name = "port=1 " + source.connection.database;
    // A session cannot rename the database it is connected to, so the statement runs from another
    // one. The connection gets the new name afterwards, because the statement still needs the old
    // one.
    query(PostgreSQLServer::createDatabase(),
          QString(R"(ALTER DATABASE %1 RENAME TO "%2")").arg(source.connection.database, name));
    source.connection.database = name;
    // libpq takes the server's address from this variable, so a program that inherited it would go
    // to 127.0.0.9. The result is kept in a string and checked after the variable is gone, because
    // ASSERT_EQ leaves the test at once and would pass the variable on to later tests.
    qputenv("PGHOSTADDR", "127.0.0.9");
    const QString failure
        = failureOf([&] { wait(cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination)); });
    qunsetenv("PGHOSTADDR");
    ASSERT_EQ(failure, "");
    expectEmptyShopIn(destination);
    EXPECT_EQ(queryIn(destination, "SELECT subname FROM pg_subscription UNION SELECT pubname FROM pg_publication"), "");

    // psql ends with 3 when a statement of its script fails and it was told to stop on errors. The
    // text after the code is the server's own message.
    EXPECT_THAT(failureOf([&] {
                    wait(cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination));
                }).toStdString(),
                HasSubstr("psql exited with code 3: ERROR:  relation \"orders\" already exists"));
    // Only the source's password is missing here, so the psql that fails is one that talks to the
    // source. Code 2 stands for a connection that could not be made.
    EXPECT_THAT(failureOf([&] {
                    wait(cloneSchemaIntoLocalServer({ source.connection }, runtimeFor(), destination));
                }).toStdString(),
                testing::ContainsRegex("^psql exited with code 2: .*no password supplied"));
}

// Brings the clone to a halt while it holds a lock on orders, then lets a migration ask for that
// table. The clone has to let go, start over once the way is free, and bring the column that the
// migration added meanwhile.
TEST(SchemaClone, GivesWayToAMigrationAndBeginsAnew)
{
    const TestDatabase source = PostgreSQLServer::createDatabase("CREATE TABLE orders ()");
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());
    SnapshotPostgreSQLEndpoint endpoint = endpointOf(source);
    // The watcher is a session of its own on the source, opened before the clone begins.
    endpoint.watcher = PostgreSQLServer::connectedEngine(source);
    int newAttempts = 0;
    endpoint.onNewAttempt = [&newAttempts] { ++newAttempts; };
    // Two sessions, since the blocker has to keep its transaction open while the migration works.
    // LOCK without a mode takes ACCESS EXCLUSIVE, for which even a plain SELECT must wait.
    const auto blocker = PostgreSQLServer::connectedEngine(source);
    const auto migration = PostgreSQLServer::connectedEngine(source);
    // `pg_dump` reads it after it has locked all tables, and then waits without a limit.
    wait(blocker->execute("BEGIN; LOCK pg_conversion"));
    auto cloning = cloneSchemaIntoLocalServer(endpoint, runtimeFor(), destination);
    // Through an open session: a new one may need that table itself, also before it has locked anything.
    const QString waiting = "SELECT FROM pg_locks wanted JOIN pg_locks held USING (pid) WHERE NOT wanted.granted "
                            "AND wanted.relation = 'pg_conversion'::regclass AND held.relation = 'orders'::regclass";
    // The join by pid asks for one session that holds orders and waits for pg_conversion. Before
    // that point the migration could pass without meeting the clone, and the test would prove
    // nothing.
    ASSERT_TRUE(eventually([&] { return wait(migration->execute(waiting)).rows->count() > 0; }));

    // ALTER TABLE needs a lock that conflicts with the one pg_dump has on orders. If the clone did
    // not yield within two seconds, lock_timeout would turn the wait into an error.
    EXPECT_EQ(failureOf([&] { wait(migration->execute("SET lock_timeout = '2s'; ALTER TABLE orders ADD late int")); }),
              "");
    // Released only after the migration is through, so the first attempt cannot have finished by
    // itself.
    wait(blocker->execute("COMMIT"));
    wait(std::move(cloning));

    // Counts restarts and not the first run: one attempt was given up and the next one succeeded.
    EXPECT_EQ(newAttempts, 1);
    EXPECT_EQ(queryIn(destination, "SELECT count(*) FROM pg_attribute WHERE attname = 'late'"), "1");
}

// The migration holds second while the clone has first and waits for second. When the migration
// then asks for first, the two would block each other, and the clone has to be gone before the
// server resolves that at the migration's cost.
TEST(SchemaClone, GivesUpWaitingBeforeTheServerWouldEndAMigration)
{
    const TestDatabase source = PostgreSQLServer::createDatabase("CREATE TABLE first (); CREATE TABLE second ()");
    // Applies to sessions that begin later, so it must come before the migration connects. A
    // session looks for a deadlock once, after it has waited this long. The clone's look at 0.3 s
    // finds none, as the migration still sleeps until 0.4 s; the migration's own look, 0.3 s after
    // it starts to wait, would find one and end it.
    query(source, "ALTER DATABASE " + source.connection.database + " SET deadlock_timeout = '300ms'");
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());
    const auto migration = PostgreSQLServer::connectedEngine(source);
    wait(migration->execute("BEGIN; LOCK second"));
    auto cloning = cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination);
    // The clone may have given up before a poll sees it wait, so its end counts too; otherwise the
    // loop would run on in vain.
    ASSERT_TRUE(eventually([&] { return isAwaited(source, "second") || cloning.isReady(); }));

    // Of two that wait for each other, the server ends the one that began later.
    EXPECT_EQ(failureOf([&] { wait(migration->execute("SELECT pg_sleep(0.4); LOCK first")); }), "");
    // Which error it ends with is left open; what counts is that the clone lost and not the
    // migration.
    EXPECT_NE(failureOf([&] { wait(std::move(cloning)); }), "");
}

// The server and its table come along, but user mappings hold logins and stay behind.
TEST(SchemaClone, ForeignTablesArriveWithoutALoginToTheirServer)
{
    // The server's name holds a quote, and the password holds a quote, semicolons, line breaks and
    // a comment sign. Whoever cuts the mapping out of the dump must find its real end: stopping at
    // the first semicolon would leave part of the password in the script.
    const TestDatabase source = PostgreSQLServer::createDatabase(shop + R"(
        CREATE EXTENSION postgres_fdw;
        CREATE SERVER "bil'ling" FOREIGN DATA WRAPPER postgres_fdw OPTIONS (host 'billing.test');
        CREATE USER MAPPING FOR PUBLIC SERVER "bil'ling" OPTIONS (user 'app', password E'hid''den;\n--\n";\nmore');
        CREATE USER MAPPING FOR CURRENT_USER SERVER "bil'ling";
        CREATE FOREIGN TABLE invoices (id int) SERVER "bil'ling")");
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());

    wait(cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination));

    expectEmptyShopIn(destination);
    // to_regclass gives null for a missing table and concat skips nulls, so "invoices0" means that
    // the table is there without a mapping; "0" alone would mean that it is missing.
    EXPECT_EQ(queryIn(destination, "SELECT concat(to_regclass('invoices'), count(*)) FROM pg_user_mappings"),
              "invoices0");
}

// The login can read part of the source. What it cannot read must be left out together with the
// foreign keys, policy, view, comment and function that refer to it, or the script would fail on a
// name that does not exist.
TEST(SchemaClone, WhatTheLoginMayNotReadStaysBehindWithAllThatNeedsIt)
{
    // Names with a space, a quote or a plus sign test the quoting in SQL and in patterns. The
    // function keep raises an error on dropped objects, so once its trigger is active in the
    // destination, a drop there fails.
    TestDatabase source = PostgreSQLServer::createDatabase(shop + R"sql(
        CREATE FUNCTION shop.is_mail(text) RETURNS boolean LANGUAGE sql AS 'SELECT true';
        CREATE DOMAIN shop.mail AS text CHECK (shop.is_mail(VALUE));
        CREATE TYPE shop.grade AS ENUM ('high');
        CREATE TABLE shop."a ""clerk" (id serial PRIMARY KEY, mail shop.mail UNIQUE, grade shop.grade);
        ALTER TABLE shop.orders ADD clerk int REFERENCES shop."a ""clerk",
                                ADD seller text REFERENCES shop."a ""clerk" (mail);
        CREATE VIEW shop.sold AS SELECT c.*, count(*) FROM shop.orders JOIN shop."a ""clerk" c ON clerk = c.id GROUP BY c.id;
        COMMENT ON VIEW shop.sold IS 'by clerk';
        CREATE FUNCTION shop."best+"() RETURNS SETOF shop."a ""clerk" LANGUAGE sql AS 'TABLE shop."a ""clerk"';
        CREATE POLICY known ON shop.orders USING (clerk IN (SELECT id FROM shop."a ""clerk"));
        CREATE SCHEMA hidden;
        CREATE TABLE hidden.log (entry text);
        CREATE TABLE shop.events (at int PRIMARY KEY CHECK (at > 0)) PARTITION BY RANGE (at);
        CREATE TABLE shop.early PARTITION OF shop.events FOR VALUES FROM (0) TO (10);
        CREATE TABLE shop.late PARTITION OF shop.events FOR VALUES FROM (10) TO (99) PARTITION BY LIST (at);
        CREATE TABLE shop.latest PARTITION OF shop.late DEFAULT;
        CREATE FUNCTION shop.keep() RETURNS event_trigger LANGUAGE plpgsql AS 'BEGIN RAISE ''never drop''; END';
        CREATE EVENT TRIGGER keep ON sql_drop EXECUTE FUNCTION shop.keep())sql");
    const QString login = source.connection.database;
    // A grant on one column does not let the login read the whole of "a ""clerk". For hidden.log
    // it has SELECT but no USAGE on the schema. The partitions late and latest have no grant of
    // their own.
    query(source,
          QString(R"(CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT USAGE ON SCHEMA shop TO %1;
                     GRANT SELECT ON shop.orders, shop.events, shop.early, hidden.log TO %1;
                     GRANT SELECT (id) ON shop."a ""clerk" TO %1)")
              .arg(login));
    // The password in source stays as it was, so the new role has to have the same one.
    source.connection.user = login;
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());

    wait(cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination));

    expectEmptyShopIn(destination);
    // The clerk table, the view sold and hidden.log are missing. late and latest are there without
    // a grant, since they belong to events, which the login may read.
    EXPECT_EQ(queryIn(destination,
                      "SELECT string_agg(relname, ' ' ORDER BY relname) FROM pg_class "
                      "WHERE relkind IN ('r', 'p', 'v') AND relnamespace::regnamespace::text IN ('shop', 'hidden')"),
              "early events late latest orders");
    // 50 lies in the range from 10 to 99, which leads to late, and there the default partition
    // latest takes it. This shows that both levels of partitions are attached.
    EXPECT_EQ(queryIn(destination, "INSERT INTO shop.events VALUES (50) RETURNING tableoid::regclass"), "shop.latest");
    // "best+" returns rows of the missing table and so stays behind; the other two do not depend
    // on it.
    EXPECT_EQ(queryIn(destination,
                      "SELECT string_agg(proname, ' ' ORDER BY proname) FROM pg_proc "
                      "WHERE pronamespace = 'shop'::regnamespace"),
              "is_mail keep");
}

// Only a superuser may create event triggers. The same source is cloned once with the server's own
// login and once with a role that may merely create databases, which must succeed without them.
TEST(SchemaClone, EventTriggersArriveWhereTheLoginMayMakeThem)
{
    // The triggers bring further statements that disable one and comment on it. Where a trigger is
    // left out, these must go too, and the comment has a semicolon at a line's end, which looks
    // like the end of the statement.
    const TestDatabase source = PostgreSQLServer::createDatabase(shop + R"(
        CREATE FUNCTION watch() RETURNS event_trigger LANGUAGE plpgsql AS 'BEGIN END';
        CREATE EVENT TRIGGER first ON sql_drop WHEN TAG IN ('DROP TABLE') EXECUTE FUNCTION watch();
        CREATE EVENT TRIGGER second ON ddl_command_end EXECUTE FUNCTION watch();
        ALTER EVENT TRIGGER first DISABLE;
        COMMENT ON EVENT TRIGGER first IS E'one;\ntwo')");
    TestDatabase server = PostgreSQLServer::createDatabaseOnSecondServer("CREATE ROLE developer CREATEDB LOGIN "
                                                                         "PASSWORD 'secret'");
    for (const auto &[login, triggers] : { std::pair { server.connection.user, "2" }, { QString("developer"), "0" } }) {
        server.connection.user = login;
        const auto destination = newDatabaseOn(server);
        wait(cloneSchemaIntoLocalServer(endpointOf(source), runtimeFor(), destination));
        expectEmptyShopIn(destination);
        EXPECT_EQ(queryIn(destination, "SELECT count(*) FROM pg_event_trigger"), triggers);
        // The role owns the database it created, and a role that owns one cannot be dropped below.
        wait(discardProvisionedDestination(destination));
    }
    // The loop ends with developer as the login, and a role cannot drop itself.
    server.connection.user = source.connection.user;
    query(server, "DROP ROLE developer");
}

// The third member of the endpoint is the port that is really used, while host and port of the
// connection remain the saved ones. The name in the certificate is compared with the saved host,
// although no connection goes there.
TEST(SchemaClone, ThroughATunnelTheCertificateMustNameTheSavedHost)
{
    const TestDatabase server = PostgreSQLServer::startWithTLS(Certificates::Kind::good);
    query(server, shop);
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());
    // libpq looks here for the authority to check against. With it in place in both runs, the
    // host's name is the only thing that differs between them.
    QDir::home().mkdir(".postgresql");
    QFile::copy(Certificates::authority(), QDir::homePath() + "/.postgresql/root.crt");

    SnapshotPostgreSQLEndpoint source { server.connection, server.password, server.connection.port };
    source.connection.sslMode = SSLMode::verifyFull;
    // Nothing of use listens on port 1, so a clone that took the saved port would fail.
    source.connection.port = 1;
    source.connection.host = "elsewhere.test";
    EXPECT_THAT(failureOf([&] { wait(cloneSchemaIntoLocalServer(source, runtimeFor(), destination)); }).toStdString(),
                HasSubstr("elsewhere.test"));
    source.connection.host = "database.test";
    wait(cloneSchemaIntoLocalServer(source, runtimeFor(), destination));
    expectEmptyShopIn(destination);
}

// Puts a listener in place of the real server and checks that the password does not reach it. The
// expected reason depends on whether the real server offers TLS.
TEST(SchemaClone, TellsThePasswordToNobodyWhoAsksForItInPlainText)
{
    const auto destination = newDatabaseOn(PostgreSQLServer::createDatabaseOnSecondServer());
    TestDatabase plain = PostgreSQLServer::createDatabase(shop);
    for (auto &[source, reason] : { std::pair(PostgreSQLServer::startWithTLS(Certificates::Kind::good), "SSL"),
                                    std::pair(plain, "SSH tunnel") }) {
        SnapshotPostgreSQLEndpoint endpoint = endpointOf(source);
        endpoint.connection.sslMode = SSLMode::prefer;
        endpoint.connection.host = "0.0.0.0"; // leads to this machine, but is not taken for its own
        // Must connect before the port changes below: the watcher talks to the real server, while
        // the programs started later meet the listener.
        endpoint.watcher = PostgreSQLServer::connectedEngine({ endpoint.connection, source.password });
        const PasswordThief thief;
        endpoint.connection.port = thief.server.serverPort();
        EXPECT_THAT(
            failureOf([&] { wait(cloneSchemaIntoLocalServer(endpoint, runtimeFor(), destination)); }).toStdString(),
            HasSubstr(reason));
        // Something did call the listener; without this, the next check would also pass if nobody
        // had connected.
        EXPECT_NE(thief.heard, "");
        EXPECT_FALSE(thief.heard.contains(source.password.toUtf8()));
    }

    // The same host and mode work with the real server behind them, so neither is by itself a
    // reason to refuse.
    plain.connection.host = "0.0.0.0";
    plain.connection.sslMode = SSLMode::prefer;
    wait(cloneSchemaIntoLocalServer(endpointOf(plain), runtimeFor(), destination));
    expectEmptyShopIn(destination);
}

// The endpoints are empty or nearly so and no container of that name was made, so these refusals
// have to come before a server or container is used.
TEST(SchemaClone, RefusesWhatItCouldNotDoSafely)
{
    // No tools on the machine are new enough for version 99, which leaves the container's own
    // tools, if the source permits them.
    SnapshotPostgreSQLRuntime tooNew { .majorVersion = 99 };
    const ProvisionedSnapshotDestination container { { .managedSnapshot
                                                       = ManagedSnapshotMetadata { .dockerContainer = "copy" } } };
    // A certificate check and an SSH tunnel each require the tools of this machine, so the
    // container cannot stand in for them.
    for (const Connection &source : { Connection { .sslMode = SSLMode::verifyCa }, { .sshConfig = SSHConfig() } }) {
        EXPECT_EQ(failureOf([&] { wait(cloneSchemaIntoDockerDestination({ source }, tooNew, container)); }),
                  PostgreSQLSchemaCloneError::hostToolsRequiredForSSHTunnel().message());
    }
    EXPECT_EQ(failureOf([&] { wait(cloneSchemaIntoLocalServer({}, tooNew, {})); }),
              PostgreSQLSchemaCloneError::noCompatibleToolchain().message());
    EXPECT_EQ(failureOf([&] { wait(cloneSchemaIntoLocalServer({}, runtimeFor({ "supabase_vault" }), {})); }),
              LocalSnapshotProvisioningError::supabaseAutomaticLocalUnsupported().message());
}

TEST(SchemaClone, ANewerDumpIsMadeFitForOlderProgramsWithoutTouchingFunctions)
{
    const QByteArray guard = "\\restrict Ab1\n";
    // The function's body repeats the setting that is removed outside it, so a filter that ignores
    // the $$ quotes would damage the function.
    const QByteArray rest
        = "SET row_security = off;\nAS $$\nSET transaction_timeout = 0;\nCREATE SCHEMA tenant;\n$$;\n";
    const QString file = TestRun::makeFolder() + "/dump";
    writeFileAtomically(file, "--\n" + guard + "SET transaction_timeout = 0;\n" + rest);
    for (const bool knowsRestrict : { true, false }) {
        SnapshotProcessSpec filter = SchemaDump::plain().filter(knowsRestrict);
        filter.arguments << file;
        // The timeout line before rest disappears in both runs. The \restrict line stays for a
        // psql that knows it and goes for one that does not, and the body is the same in both.
        EXPECT_EQ(wait(SnapshotProcessRunner::run(filter, 60s)).toUtf8(), "--\n" + (knowsRestrict ? guard : "") + rest);
    }
}

TEST(SchemaClone, WithoutToolsOnThisMachineTheContainerDumpsTheSource)
{
    SKIP_WITHOUT_CONTAINERS();
    // Begins before the containers are made, so that it also covers the commands that set them up.
    ArgumentWatch arguments;
    // The tests' own servers listen where no container gets to.
    const auto origin = newContainer(), destination = newContainer(runtimeFor({ "postgis" }));
    queryIn(origin, shop + policy.arg("one") + "CREATE EXTENSION postgis; ALTER TABLE shop.orders ADD place geometry");
    SnapshotPostgreSQLEndpoint source { origin.connection, origin.password };
    // The unusual capitals must still be taken for this machine. Inside a container that name
    // would mean the container itself, so the alias set below is used in its place, here the
    // origin's own address with its inner port 5432.
    source.connection.host = "LocalHost";
    source.connection.port = 5432;
    settings().setValue(
        dockerHostAlias,
        ContainerEngine::docker({ "inspect", "--format", "{{range .NetworkSettings.Networks}}{{.IPAddress}}{{end}}",
                                  *origin.connection.dockerContainer }));

    wait(cloneSchemaIntoDockerDestination(source, { .majorVersion = 99 }, destination));
    expectEmptyShopIn(destination);
    // The policy names a role that the destination lacked. One row comes back, so the role was
    // made, and it cannot log in.
    EXPECT_EQ(queryIn(destination, "SELECT rolcanlogin FROM pg_roles WHERE rolname LIKE 'o''clerk%'"), "f");

    // Proves that the watch caught the clone at work, without which the absence of the passwords
    // below would mean little.
    EXPECT_TRUE(arguments.saw(*destination.connection.dockerContainer + " psql"));
    EXPECT_FALSE(arguments.saw(origin.password) || arguments.saw(destination.password));
}

// The auth schema belongs to the image and is left as it is there, while tables in storage are
// added and the user's own schema is cloned as usual.
TEST(SchemaClone, ASupabaseImageKeepsItsOwnSchemasAndGetsStorageFromItsAdministrator)
{
    SKIP_WITHOUT_CONTAINERS();
    const QString platform = "CREATE SCHEMA auth; CREATE TABLE auth.users (id int PRIMARY KEY);";
    // The foreign key to auth.users works only if the destination's own table serves as its
    // target. The role reporter exists on the source alone, so its grant and its ownership must
    // not break the script.
    const TestDatabase source = PostgreSQLServer::createDatabaseOnSecondServer(
        "CREATE ROLE postgres SUPERUSER; SET ROLE postgres;" + platform + shop + policy.arg("two") + R"(
        ALTER TABLE shop.orders ADD buyer int REFERENCES auth.users;
        CREATE TABLE auth.newer ();
        CREATE ROLE reporter;
        CREATE FUNCTION shop.total() RETURNS int LANGUAGE sql AS 'SELECT 1';
        GRANT SELECT ON shop.orders TO reporter;
        ALTER FUNCTION shop.total OWNER TO reporter;
        CREATE SCHEMA storage;
        CREATE TABLE storage.buckets (id text);
        CREATE PUBLICATION supabase_realtime;
        CREATE FUNCTION shop.watch() RETURNS event_trigger LANGUAGE plpgsql AS 'BEGIN END';
        CREATE EVENT TRIGGER watch ON sql_drop WHEN TAG IN ('DROP TABLE') EXECUTE FUNCTION shop.watch())");
    const SnapshotPostgreSQLRuntime runtime = runtimeFor({ "supabase_vault" });
    const auto destination = newContainer(runtime);
    // Gives the destination its own auth tables, an empty storage schema, a publication that the
    // source has too, and the administrator, whose password is the one the destination already
    // uses.
    queryIn(destination,
            platform + "CREATE SCHEMA storage; CREATE PUBLICATION supabase_realtime;"
                + QString("CREATE ROLE supabase_admin SUPERUSER LOGIN PASSWORD '%1'").arg(destination.password));

    wait(cloneSchemaIntoDockerDestination(endpointOf(source), runtime, destination));
    expectEmptyShopIn(destination);
    // concat_ws skips nulls, so the two words left mean that the bucket table and the policy
    // arrived, but neither auth.newer nor the event trigger.
    EXPECT_EQ(queryIn(destination,
                      "SELECT concat_ws(' ', to_regclass('storage.buckets'), to_regclass('auth.newer'), "
                      "(SELECT evtname FROM pg_event_trigger), (SELECT polname FROM pg_policy))"),
              "storage.buckets own");
    EXPECT_EQ(queryIn(destination, "SELECT proowner::regrole FROM pg_proc WHERE proname = 'total'"), "postgres");
}
