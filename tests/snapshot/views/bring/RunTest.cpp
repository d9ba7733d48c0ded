// From "Create Local Snapshot" to the opened copy, and every way of not getting there.

#include "BringToLocal.h"

#include "model/NotificationNames.h"
#include "model/connection/SnapshotSummary.h"
#include "platform/files/Folders.h"
#include "support/ContainerEngine.h"
#include "support/CuttingRelay.h"
#include "support/SSHServer.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QGuiApplication>
#include <QTimer>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Runs whole copies into a container, a new database on a local server and an existing database,
// and checks what is left after success, failure and cancellation. The status texts serve as
// points in time: atStatus hooks a cancel or a sabotage onto one of them, and the recorded list
// shows which steps a run went through. A run that fails or is cancelled must leave the plan ready
// to run, so one test can send many runs through the same sheet. Successful runs are opened and
// then queried directly, past the program.
constexpr auto preparing = "Preparing source…";
constexpr auto starting = "Starting isolated PostgreSQL…";
constexpr auto creating = "Creating local PostgreSQL database…";
constexpr auto cloning = "Cloning PostgreSQL schema…";
constexpr auto validating = "Validating destination…";
constexpr auto copying = "Copying data…";
constexpr auto saving = "Saving managed snapshot…";

// Adds the common endings of a run, arrival or a clean retreat, and the ways to disturb the source
// and the copy.
class SnapshotRuns : public BringToLocal {
protected:
    /// Opens the copy, and looks at it past the program's code.
    void expectToArriveInCopy()
    {
        ASSERT_EQ(model().stage(), Stage::completed) << shownText();
        // The four are the three protected automatically and one more, the notes that review() has
        // redacted.
        EXPECT_THAT(visibleTexts(sheet), testing::Contains("6 rows · 3 tables · 4 columns replaced"));
        const Connection destination = model().outcome()->destination;
        std::optional<TableInfo> opened;
        QObject observer;
        notifications().observe(brindleBrowseTable, &observer,
                                [&opened](const BrowseTableRequest &request) { opened = request.table; });
        QTest::keyClick(sheet, Qt::Key_Return);
        ASSERT_TRUE(eventually([this] { return !sheet; })) << shownText();
        EXPECT_EQ(connections.activeConnection()->id, destination.id);
        EXPECT_EQ(opened.value().name, "customers");
        EXPECT_EQ(opened.value().columns.size(), 5);

        const TestDatabase copy { destination, wait(ConnectionSecrets::read(destination)).password.value() };
        // The joins drop any order whose customer or product was not copied along, so the three
        // results prove that the references hold. The id 3 is missing because only the rows that
        // belong to the chosen customer are taken.
        EXPECT_EQ(
            PostgreSQLServer::query(copy,
                                    "SELECT string_agg(o.id || ':' || price, ' ' ORDER BY o.id) FROM orders o "
                                    "JOIN products p ON p.id = product_id JOIN customers c ON c.id = customer_id"),
            "1:9.50 2:20 4:20");
        // Turns the whole row into text, so an original value would be found in whatever column it
        // had slipped into. The count of 1 also shows that the customer did arrive.
        EXPECT_EQ(PostgreSQLServer::query(copy,
                                          "SELECT count(*) FROM customers c "
                                          "WHERE c::text !~* 'ottoline|hunter2|midnight'"),
                  "1");
        // Inserts without an id: the sequence must go on after the highest copied id, 4. Left at
        // its start, it would give 1 and collide with a copied order.
        EXPECT_EQ(
            PostgreSQLServer::query(copy, "INSERT INTO orders (customer_id, product_id) VALUES (1, 1) RETURNING id"),
            "5");
    }

    // What must hold after each failed or cancelled run: a plan that can be run again, the two
    // saved connections, no database of its own, and empty tables in Workbench.
    void expectPlanAndNothingElse()
    {
        EXPECT_EQ(model().stage(), Stage::planned);
        EXPECT_TRUE(model().canRun());
        EXPECT_EQ(connections.connections().size(), 2);
        EXPECT_THAT(snapshotDatabases(), IsEmpty());
        EXPECT_EQ(inWorkbench("SELECT count(*) FROM customers"), "0");
        const QString others = "SELECT count(*) FROM pg_stat_activity WHERE pid <> pg_backend_pid() "
                               "AND backend_type = 'client backend' AND datname = current_database()";
        // The source keeps the one session of the active connection, and Workbench keeps none. A
        // server needs a moment to drop a closed session, hence the wait.
        EXPECT_TRUE(eventually([&] { return inShop(others) == "1" && inWorkbench(others) == "0"; }));
    }

    void expectCancelToLeaveNothing(const QString &status)
    {
        SCOPED_TRACE("Cancel at " + status.toStdString());
        // The key press is put off to the event loop, so it reaches the sheet as a user's would,
        // after the status has been reported and not from within that report.
        atStatus(status, [this] { QTimer::singleShot(0, sheet, [this] { QTest::keyClick(sheet, Qt::Key_Escape); }); });
        create();
        EXPECT_THAT(statuses, testing::Contains("Cancelling and cleaning up…"));
        // A cancel is what the user wanted, so it is not reported as an error.
        EXPECT_EQ(model().errorMessage(), std::nullopt);
        expectPlanAndNothingElse();
    }

    /// `repair` comes when the run has ended.
    void expectFailureToLeaveNothing(
        const QString &status, const std::function<void()> &sabotage, const QString &reason,
        const std::function<void()> &repair = [] { })
    {
        SCOPED_TRACE("Failure at " + status.toStdString());
        atStatus(status, sabotage);
        create();
        // Has to come before the checks, because these query the same databases that the sabotage
        // may have closed.
        repair();
        // The last status is still that of the disturbed step, so the run failed there and not in
        // a later one.
        EXPECT_EQ(statuses.last(), status);
        EXPECT_THAT(visibleTexts(sheet), testing::Contains("Couldn't create the snapshot"));
        EXPECT_THAT(model().errorMessage().value_or("").toStdString(), testing::HasSubstr(reason.toStdString()));
        EXPECT_FALSE(shownText().contains(shop.password));
        expectPlanAndNothingElse();
    }

    void expectFailedSaveToLeaveNothing()
    {
        const QString file = applicationSupportFolder() + "/connections.json";
        expectFailureToLeaveNothing(
            saving,
            [&] {
                // A folder with something in it takes the place of the file, so the program can
                // neither write to that path nor replace it.
                QFile::remove(file);
                QDir().mkpath(file + "/in the way");
            },
            "connections.json", [&] { QDir(file).removeRecursively(); });
    }

    // Only the program goes through the tunnel. The fixture's own shop stays as it is, so inShop
    // still reaches the database directly.
    void reachShopThroughSSH(const QString &host)
    {
        TestDatabase tunnelled = shop;
        tunnelled.connection.host = host;
        tunnelled.connection.sshConfig = SSHServer::shared().trusted().passwordLogin();
        save(tunnelled, SSHServer::password);
        wait(connections.connect(tunnelled.connection));
    }

    void admitToShop(bool admits) const
    {
        // Sent from the "postgres" database, since a closed database could not be entered again to
        // reopen it. Closing it refuses new sessions only; those already open go on, the program's
        // own among them.
        TestDatabase server = shop;
        server.connection.database = "postgres";
        PostgreSQLServer::query(
            server, "ALTER DATABASE " + shop.connection.database + " ALLOW_CONNECTIONS " + (admits ? "true" : "false"));
    }

    /// Writing an order into any copy takes for ever.
    void stallCopies() const
    {
        // Adding the constraint checks the orders already in the source, so there the sleep is 0
        // seconds. The cloned constraint finds itself in a database with the snapshot prefix and
        // sleeps 600.
        inShop("CREATE FUNCTION stall() RETURNS boolean LANGUAGE sql AS $$ SELECT true FROM pg_sleep("
               "CASE WHEN current_database() LIKE 'brindle_snapshot%' THEN 600 ELSE 0 END) $$;"
               "ALTER TABLE orders ADD CHECK (public.stall())");
    }

    void startAndWaitForStall()
    {
        clickButton(sheet, "Create Local Snapshot");
        ASSERT_TRUE(eventually([this] {
            // pg_stat_activity covers the whole server, so the sleeping session in the copy can be
            // seen from the Workbench database.
            return inWorkbench("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep'") == "1";
        })) << shownText();
    }
};

}

// Follows a copy into a container and compares the saved metadata with the source.
TEST_F(SnapshotRuns, ArriveInAContainer)
{
    SKIP_WITHOUT_CONTAINERS();
    review(docker);
    EXPECT_TRUE(shownText().contains("Automatic · PostgreSQL 1"));
    savePictures(&window, "bring-docker");
    create();
    EXPECT_THAT(statuses, ElementsAre(preparing, starting, cloning, validating, copying, saving));
    savePictures(&window, "bring-completed");
    expectToArriveInCopy();

    const Connection saved = connections.connections().last();
    EXPECT_EQ(saved.name, "customers 1 · Shop");
    const ManagedSnapshotMetadata metadata = saved.managedSnapshot.value();
    // Exactly one container and one volume may exist, and the saved connection must name both, as
    // they could not be found for removal otherwise.
    EXPECT_THAT(ContainerEngine::contents(), ElementsAre(metadata.dockerContainer, metadata.dockerVolume));
    EXPECT_EQ(metadata.sourceConnectionName, "Shop");
    EXPECT_EQ(metadata.rootTableName, "public.customers");
    EXPECT_EQ(metadata.rowCount, 6);
    EXPECT_EQ(metadata.tableCount, 3);
    // The server gives its version as one number, such as 160004, and dividing by 10000 leaves the
    // major version 16.
    EXPECT_EQ(metadata.sourcePostgreSQLMajor, inShop("SHOW server_version_num").toInt() / 10000);
}

// Presses meant for one state of the sheet must not act on the next one, where the same key would
// do something else.
TEST_F(SnapshotRuns, AreStartedAndOpenedByOneReturnEachHoweverOftenOrLongItIsPressed)
{
    // Without the notes no column needs a decision, so the button is ready as soon as the sheet
    // is.
    inShop("ALTER TABLE customers DROP notes");
    // Goes to the window and not to a certain widget, so the key lands wherever the focus is, as
    // on a real keyboard.
    const auto press = [this](Qt::Key key) { QTest::keyClick(window.windowHandle(), key); };
    // The last argument marks the event as an automatic repeat, which is what a key that is held
    // down sends.
    const auto hold = [] {
        QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
        QApplication::sendEvent(QApplication::focusWidget(), &held);
    };
    const auto hasKeyboard = [this](const QString &button) {
        return eventually([&] { return findButton(sheet, button) && findButton(sheet, button)->hasFocus(); });
    };
    openSheet();
    ASSERT_TRUE(hasKeyboard("Create Local Snapshot")) << shownText();

    press(Qt::Key_Return);
    press(Qt::Key_Escape);
    waitUntilIdle();
    // These come right after the run has ended. Taken at face value, Escape would close the sheet
    // and Return would start another run.
    press(Qt::Key_Escape);
    press(Qt::Key_Return);
    EXPECT_EQ(model().stage(), Stage::planned) << "the second press was meant for the run too";
    // Once the button has the keyboard again, a press counts as a new one.
    ASSERT_TRUE(hasKeyboard("Create Local Snapshot")) << shownText();
    statuses.clear();

    press(Qt::Key_Return);
    press(Qt::Key_Return);
    hold();
    EXPECT_EQ(model().stage(), Stage::running);
    waitUntilIdle();
    EXPECT_FALSE(statuses.contains("Cancelling and cleaning up…"));
    ASSERT_TRUE(hasKeyboard("Open Snapshot")) << shownText();
    // A repeat from the Return that started the run must not open the copy; only a fresh press
    // does.
    hold();
    EXPECT_EQ(model().stage(), Stage::completed);
    press(Qt::Key_Return);
    press(Qt::Key_Return);
    EXPECT_TRUE(eventually([this] { return !sheet; }));
    // A single database shows that all these presses started no more than one copy to the end, and
    // that the cancelled run took its own away.
    EXPECT_THAT(snapshotDatabases(), ElementsAre(connections.activeConnection()->database));
}

// Joins several hindrances in one run: a tunnel, a login without write access, a table it may not
// read, and a source that asks for the owner.
TEST_F(SnapshotRuns, ArriveOnALocalServerFromBehindSSHAndWithALoginThatMayOnlyRead)
{
    const QString reader = "reader_" + shop.connection.database;
    inShop("CREATE ROLE " + reader + " LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO "
           + reader);
    // The grant covers only the tables that existed when it was made, so the reader has no access
    // to salaries although orders now refers to it. The new clerk column is NULL throughout, and
    // no row of that table is needed.
    inShop("CREATE TABLE salaries (id int PRIMARY KEY); ALTER TABLE orders ADD clerk int REFERENCES salaries");
    shop.connection.user = reader;
    shop.connection.requiresTouchID = true;
    reachShopThroughSSH("database.test");

    review(localServer);
    // Refusing after the review shows that neither the run nor the opening of the copy asks for a
    // further approval.
    letOwnerAnswer(false);
    create();
    EXPECT_THAT(statuses, ElementsAre(preparing, creating, cloning, validating, copying, saving));
    expectToArriveInCopy();
    EXPECT_THAT(snapshotDatabases(), ElementsAre(connections.activeConnection()->database));
    EXPECT_TRUE(
        summaryOf(*connections.activeConnection()->managedSnapshot).contains("3 tables · 4 columns replaced · "));
}

// Triggers on the platform's own tables are restored in a step of their own. If that step fails,
// the otherwise finished copy must go too.
TEST_F(SnapshotRuns, BringTheTriggersOfASupabaseProjectOrNothing)
{
    SKIP_WITHOUT_CONTAINERS();
    constexpr auto restoring = "Restoring Supabase customizations…";
    const QString platform = "CREATE SCHEMA storage; CREATE SCHEMA auth; CREATE TABLE auth.users (id int PRIMARY KEY);";
    const QString trigger = "CREATE TRIGGER quiet %1 UPDATE ON auth.users FOR EACH ROW "
                            "EXECUTE FUNCTION suppress_redundant_updates_trigger();";
    const auto inContainer = [](const QString &sql) {
        return ContainerEngine::docker(
            { "exec", ContainerEngine::contents().value(0), "psql", "-U", "postgres", "-Atc", sql });
    };
    // The trigger sits on a table in the auth schema, outside the tables being copied.
    inShop(platform + trigger.arg("BEFORE"));
    // Such a project is dumped in this role.
    inShop("DO $$ BEGIN CREATE ROLE postgres IN ROLE pg_read_all_data; EXCEPTION WHEN duplicate_object THEN END $$");
    reachShopThroughSSH("db.test.supabase.co");
    review(docker);
    EXPECT_TRUE(shownText().contains("Automatic · Supabase PostgreSQL 1"));
    EXPECT_FALSE(findButton(sheet, localServer));

    // The test's image lacks what the real one comes with: its schemas, its administrator, the tables' owner.
    const auto completeImage = [&] {
        // The new administrator has no password yet, and max passes over NULL, so the UPDATE gives
        // each login role the one that is already set. The program can then log in as the
        // administrator with the password it knows.
        inContainer(platform
                    + "CREATE ROLE supabase_admin SUPERUSER LOGIN;"
                      "UPDATE pg_authid SET rolpassword = (SELECT max(rolpassword) FROM pg_authid) WHERE rolcanlogin;"
                      "CREATE ROLE "
                    + shop.connection.user);
    };
    atStatus(cloning, completeImage);
    // A trigger of the same name is already there when the customizations arrive, so creating the
    // real one fails and the message names it.
    expectFailureToLeaveNothing(restoring, [&] { inContainer(trigger.arg("AFTER")); }, "quiet");
    EXPECT_THAT(ContainerEngine::contents(), IsEmpty());

    // Registered again because an action is done only once, and the next run starts a fresh
    // container.
    atStatus(cloning, completeImage);
    create();
    expectToArriveInCopy();
    // Foreign keys have internal triggers of their own, which the query leaves out.
    EXPECT_EQ(inContainer("SELECT tgname FROM pg_trigger WHERE NOT tgisinternal"), "quiet");
}

// Copying and opening fail separately: rows that have arrived stay, and opening can be repeated
// without another run.
TEST_F(SnapshotRuns, ArriveInAnExistingDatabaseAndMayTryOpeningItAgain)
{
    review(existing);
    create();
    // The tables are there already and the connection is saved, so the steps for creating, cloning
    // and saving are absent.
    EXPECT_THAT(statuses, ElementsAre(preparing, validating, copying));

    // The password is spoilt only after the copy is done, so just the opening can fail on it.
    save({ workbench.connection, "wrong" });
    clickButton(sheet, "Open Snapshot");
    savePictures(&window, "bring-opening");
    waitUntilIdle();
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("Couldn't open the snapshot"));
    savePictures(&window, "bring-not-opened");
    clickButton(sheet, "Copy Error");
    EXPECT_TRUE(QGuiApplication::clipboard()->text().startsWith("Could not open the local destination: "));

    save(workbench);
    clickButton(sheet, "Open Snapshot");
    clickButton(sheet, "Cancel");
    waitUntilIdle();
    EXPECT_EQ(model().errorMessage(), std::nullopt);
    // A cancelled opening leaves the source as the active connection and the sheet ready for
    // another try.
    EXPECT_EQ(connections.activeConnection()->id, shop.connection.id);

    expectToArriveInCopy();
    EXPECT_EQ(connections.connections().size(), 2);
    // The user's own database must not be marked as a managed snapshot, which is the mark of the
    // copies that the program has made itself.
    EXPECT_FALSE(connections.activeConnection()->managedSnapshot);
}

// Goes through the steps in order, first cancelling and then breaking each one, all on the same
// plan.
TEST_F(SnapshotRuns, LeaveNothingOnALocalServerWhereverTheyFailOrAreCancelled)
{
    review(localServer);
    for (const char *status : { preparing, creating, cloning, validating, copying })
        expectCancelToLeaveNothing(status);

    const auto closeShop = [this] { admitToShop(false); };
    const auto openShop = [this] { admitToShop(true); };
    // Works because this step opens a new session to the source, which the closed database
    // refuses. Cloning does so as well and fails in the same way further down.
    expectFailureToLeaveNothing(preparing, closeShop, "not currently accepting connections", openShop);
    save({ workbench.connection, "wrong" });
    // Nothing needs to be done at the status itself: the wrong password was saved before, and
    // creating the database is the first step that logs in with it.
    expectFailureToLeaveNothing(creating, [] {}, "password authentication failed", [this] { save(workbench); });
    expectFailureToLeaveNothing(cloning, closeShop, "not currently accepting connections", openShop);
    savePictures(&window, "bring-failed");
    // Needs no repair, since the closed database is the unfinished copy, which the cleanup
    // removes.
    expectFailureToLeaveNothing(
        validating,
        [this] { inWorkbench("ALTER DATABASE " + snapshotDatabases().first() + " ALLOW_CONNECTIONS false"); },
        "not currently accepting connections");
    expectFailureToLeaveNothing(
        copying,
        [this] {
            // The second argument lets the server wait up to 9 seconds until the session is really
            // gone, so the run cannot slip another statement through.
            inWorkbench("SELECT pg_terminate_backend(pid, 9000) FROM pg_stat_activity WHERE datname = '"
                        + snapshotDatabases().first() + '\'');
        },
        "connection");
    expectFailureToLeaveNothing(
        copying,
        [this] {
            TestDatabase copy = workbench;
            copy.connection.database = snapshotDatabases().first();
            // The table is still empty, so the impossible constraint can be added, and then the
            // first order to arrive breaks it.
            PostgreSQLServer::query(copy, "ALTER TABLE orders ADD CONSTRAINT none_at_all CHECK (false)");
        },
        "none_at_all");
    expectFailedSaveToLeaveNothing();

    // Too late: the rows are committed.
    atStatus(saving, [this] { model().cancel(); });
    create();
    expectToArriveInCopy();
}

TEST_F(SnapshotRuns, LeaveNoContainerOrVolumeWhereverTheyFailOrAreCancelled)
{
    SKIP_WITHOUT_CONTAINERS();
    review(docker);
    for (const char *status : { starting, copying })
        expectCancelToLeaveNothing(status);
    // Must be read before the next run adds its own statuses. It shows that the cleanup is
    // reported after a cancel.
    EXPECT_EQ(statuses.last(), "Cleaning up local snapshot…");
    expectFailureToLeaveNothing(
        cloning, [this] { admitToShop(false); }, "not currently accepting connections", [this] { admitToShop(true); });
    expectFailedSaveToLeaveNothing();
    EXPECT_THAT(ContainerEngine::contents(), IsEmpty());
}

TEST_F(SnapshotRuns, LeaveAnExistingDatabaseAsItWas)
{
    review(existing);
    expectCancelToLeaveNothing(copying);
    // The row comes in after the validation has passed, so the copy itself has to notice it. It
    // must refuse without removing the row, which is not its own.
    expectFailureToLeaveNothing(
        copying, [this] { inWorkbench("INSERT INTO products (price) VALUES (1)"); },
        "public.products already holds rows");
    EXPECT_EQ(inWorkbench("SELECT count(*) FROM products"), "1");
}

// Cancelling between two statements would not be enough here: the one that runs would hold on for
// ten minutes, so it has to be ended on the server.
TEST_F(SnapshotRuns, EndTheStatementThatRunsAndCleanUpEvenWithoutTheirSheet)
{
    stallCopies();
    review(localServer);
    startAndWaitForStall();
    savePictures(&window, "bring-running");
    clickButton(sheet, "Cancel");
    // The button changes its label and goes dead, so a cancel cannot be asked for twice.
    EXPECT_FALSE(findButton(sheet, "Cancelling…")->isEnabled());
    savePicture(&window, "bring-cancelling");
    waitUntilIdle();
    expectPlanAndNothingElse();

    startAndWaitForStall();
    // The run has to outlive its sheet long enough to end the statement and drop the database.
    delete sheet;
    EXPECT_TRUE(eventually([this] { return snapshotDatabases().isEmpty(); }));
}

// A silent connection gives no error, so the run would wait on it. Losing the source does not end
// the run, but a cancel must, without the source's answer.
TEST_F(SnapshotRuns, EndAtACancelAlsoWhenTheSourceIsOutOfReach)
{
    SKIP_WITHOUT_SILENCE();
    const CuttingRelay relay(shop.connection.port);
    // From here the source is reached through the relay, which can stop passing data on while the
    // connections stay open.
    shop.connection.port = relay.port();
    save(shop);
    wait(connections.connect(shop.connection));
    review(existing);
    atStatus(copying, [&] { relay.fallSilent(); });
    clickButton(sheet, "Create Local Snapshot");
    ASSERT_TRUE(eventually([&] { return connections.isSessionOutOfReach(); }, 30'000));
    EXPECT_TRUE(model().isBusy()) << "it may come back";
    clickButton(sheet, "Cancel");
    EXPECT_TRUE(eventually([this] { return !model().isBusy(); }, 40'000));
    EXPECT_EQ(model().errorMessage(), std::nullopt);
}
