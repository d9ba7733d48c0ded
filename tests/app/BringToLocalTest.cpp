#include "AppTest.h"

#include "app/TerminationSignals.h"
#include "support/KeyRing.h"
#include "support/PostgreSQLServer.h"

#include <QDialog>
#include <csignal>

namespace {

class BringToLocalInWindow : public AppTest {
protected:
    /// Starts the program and asks to bring the second guest.
    void bringGuest(ConnectionEnvironment environment, const QString &moreSQL = {})
    {
        KeyRing::use();
        TestDatabase hotel = PostgreSQLServer::createDatabase(
            "CREATE TABLE guests (id serial PRIMARY KEY, email text);"
            "INSERT INTO guests (email) VALUES ('ida@real.example'), ('ben@real.example');"
            + moreSQL);
        hotel.connection.name = "Hotel";
        hotel.connection.environment = environment;
        for (const TestDatabase &each : { hotel, localServer }) {
            wait(ConnectionSecrets::store(each.connection, { each.password }));
            ConnectionManager().saveConnection(each.connection);
        }
        start();
        connectTo("Hotel");
        doubleClick("guests");
        const QPoint secondRow = grid()->visualRect(grid()->model()->index(1, 1)).center();
        chooseMenuItem(openContextMenu(grid()->viewport(), secondRow), "Bring to Local…");
    }

    void terminate()
    {
        const TerminationSignals terminationSignals;
        QObject::connect(&terminationSignals, &TerminationSignals::received, &*app, &AppDelegate::shutDown);
        std::raise(SIGTERM);
        // Sooner than the time limit of the step.
        ASSERT_TRUE(eventually([this] { return hasEnded; }, 25'000));
        app.reset();
    }

    QString onLocalServer(const QString &sql) const { return PostgreSQLServer::query(localServer, sql); }

    const TestDatabase localServer = PostgreSQLServer::createDatabaseOnSecondServer();
};

}

TEST_F(BringToLocalInWindow, LeadsFromARowToItsTableInTheCopy)
{
    bringGuest(ConnectionEnvironment::staging);
    clickButton(waitForSheet(), "Create Local Snapshot");
    answer("Open Snapshot");
    waitUntilConnectedTo("guests 2 · Hotel");
    EXPECT_THAT(tabTitles(), testing::Contains("guests"));
    EXPECT_EQ(grid()->model()->rowCount(), 1);
    EXPECT_EQ(cell(0, 0), "2");
    EXPECT_TRUE(cell(0, 1).endsWith("@example.test")) << cell(0, 1);
}

TEST_F(BringToLocalInWindow, LeavesNothingBehindWhenTerminatedDuringTheCopy)
{
    const QString databases = "SELECT count(*) FROM pg_database";
    const QString before = onLocalServer(databases);
    bringGuest(ConnectionEnvironment::staging,
               "CREATE FUNCTION stall() RETURNS boolean LANGUAGE sql AS $$ SELECT true FROM pg_sleep("
               "CASE WHEN current_database() LIKE 'brindle_snapshot%' THEN 600 ELSE 0 END) $$;"
               "ALTER TABLE guests ADD CHECK (public.stall())");
    clickButton(waitForSheet(), "Create Local Snapshot");
    ASSERT_TRUE(eventually(
        [this] { return onLocalServer("SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep'") == "1"; }));
    terminate();
    EXPECT_EQ(onLocalServer(databases), before);
    EXPECT_EQ(ConnectionManager().connections().size(), 2);
}

TEST_F(BringToLocalInWindow, DoesNotWaitForTheApprovalWhenTerminated)
{
    bringGuest(ConnectionEnvironment::production);
    ASSERT_TRUE(shows("Confirm It Is You"));
    savePictures(window, "app-bring-approval");
    terminate();
}
