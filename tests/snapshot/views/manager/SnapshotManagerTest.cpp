#include "connections/ConnectionManager.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "snapshot/views/manager/LocalSnapshotManagerView.h"
#include "snapshot/views/manager/ManagedSnapshotRow.h"
#include "support/ContainerEngine.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"
#include "support/SnapshotDestinations.h"
#include "support/Widgets.h"

#include <QAbstractButton>
#include <QApplication>
#include <QMenu>

using ContainerEngine::docker;
using testing::Contains;
using testing::IsSupersetOf;
using testing::Not;

namespace {

class SnapshotManager : public testing::Test {
protected:
    SnapshotManager()
    {
        KeyRing::use();
        connections.hooks().deleteManagedSnapshotConnection
            = [this](Connection snapshot) { return deleteManagedSnapshotConnection(snapshot, &connections); };
        showAndActivate(&window, 900, 700);
    }

    Connection save(ProvisionedSnapshotDestination destination)
    {
        ManagedSnapshotMetadata &metadata = *destination.connection.managedSnapshot;
        metadata.sourceConnectionName = "Shop";
        metadata.rowCount = 1204;
        metadata.tableCount = 7;
        wait(registerProvisionedDestination(destination, &connections));
        return destination.connection;
    }

    Connection saveOnServer(const TestDatabase &server, const QString &name)
    {
        ProvisionedSnapshotDestination destination = newDatabaseOn(server);
        destination.connection.name = name;
        return save(destination);
    }

    Connection saveWithoutContainer(const QString &name)
    {
        const ManagedSnapshotMetadata metadata { .snapshotID = QUuid::createUuid(),
                                                 .createdAt = currentTimestamp(),
                                                 .dockerContainer = name.toLower() };
        return save({ .connection = { .name = name, .managedSnapshot = metadata }, .password = "unused" });
    }

    void open()
    {
        sheet = new LocalSnapshotManagerView(connections, &window);
        sheet->open();
    }

    void waitUntilIdle() const
    {
        ASSERT_TRUE(eventually([this] { return findButton(sheet, "Refresh snapshot resources")->isEnabled(); }));
    }

    QWidget *row(const QString &name) const
    {
        for (QWidget *each : sheet->findChildren<ManagedSnapshotRow *>()) {
            if (each->accessibleName() == name)
                return each;
        }
        throw Error("There is no row " + name);
    }

    /// Its state, then the buttons that can be pressed.
    QString offers(const QString &name) const
    {
        QStringList shown;
        for (const QWidget *each : row(name)->findChildren<QWidget *>()) {
            const auto *button = qobject_cast<const QAbstractButton *>(each);
            if (each->inherits("Badge"))
                shown.prepend(each->accessibleName());
            else if (button && button->isVisible() && button->isEnabled() && !button->text().isEmpty())
                shown << button->text();
        }
        return shown.join(", ");
    }

    /// Returns when the sheet has heard the answer.
    void answer(const QString &button)
    {
        const QPointer<QDialog> question = waitForSheet();
        ASSERT_NE(question, sheet.data());
        clickButton(question, button);
        ASSERT_TRUE(eventually([&question] { return !question; }));
        QCoreApplication::processEvents();
    }

    void askToDelete(const QString &name)
    {
        clickButton(sheet, "Actions for " + name);
        chooseMenuItem(qobject_cast<QMenu *>(QApplication::activePopupWidget()), "Delete Snapshot…");
    }

    ConnectionManager connections;
    QWidget window;
    QPointer<LocalSnapshotManagerView> sheet;
};

}

TEST_F(SnapshotManager, WithoutSnapshotsSaysWhereTheyComeFrom)
{
    open();
    EXPECT_THAT(visibleTexts(sheet), Contains("Inspecting Brindle-owned local resources…"));
    savePictures(&window, "snapshots-loading");
    waitUntilIdle();
    EXPECT_THAT(visibleTexts(sheet), Contains("No local snapshots"));
    EXPECT_THAT(visibleTexts(sheet), Not(Contains("Docker is unavailable")));
    EXPECT_FALSE(findButton(sheet, "Delete All Snapshots…"));
    savePictures(&window, "snapshots-empty");
    QTest::keyClick(window.focusWidget(), Qt::Key_Escape);
    EXPECT_FALSE(frontSheet());
}

TEST_F(SnapshotManager, DeletesOnlyAfterAskingAndOneFailureSparesTheRest)
{
    const TestDatabase server = PostgreSQLServer::createDatabaseOnSecondServer();
    const auto exists = [&server](const Connection &snapshot) {
        return PostgreSQLServer::query(server,
                                       "SELECT count(*) FROM pg_database WHERE datname = '" + snapshot.database + "'")
            == "1";
    };
    const Connection first = saveOnServer(server, "First");
    saveWithoutContainer("Boxed");
    const Connection second = saveOnServer(server, "Second");
    const Connection third = saveOnServer(server, "Third");
    open();
    waitUntilIdle();
    EXPECT_THAT(visibleTexts(sheet), Contains("Docker is unavailable"));
    EXPECT_EQ(offers("Boxed"), "Docker unavailable");
    EXPECT_EQ(offers("First"), "Local DB, Open");
    savePictures(&window, "snapshots-without-docker");

    askToDelete("Third");
    savePictures(&window, "snapshots-question");
    answer("Cancel");
    waitUntilIdle();
    EXPECT_TRUE(exists(third));
    wait(connections.connect(third));
    askToDelete("Third");
    answer("Delete Snapshot");
    waitUntilIdle();
    EXPECT_FALSE(exists(third));
    EXPECT_EQ(window.focusWidget(), findButton(sheet, "Close"));
    EXPECT_FALSE(connections.activeConnection());
    EXPECT_TRUE(exists(second));

    clickButton(sheet, "Delete All Snapshots…");
    answer("Delete All Snapshots");
    waitUntilIdle();
    EXPECT_FALSE(exists(first) || exists(second));
    EXPECT_EQ(connections.connections().size(), 1);
    EXPECT_EQ(visibleTexts(sheet)
                  .filter("Deleted 2 snapshot(s), but some cleanup failed:\nBoxed: Docker is not available.")
                  .size(),
              1);
    savePictures(&window, "snapshots-failure");
}

TEST_F(SnapshotManager, OneWhoseServerIsGoneLeavesTheListOnceTheUserKnowsWhatStays)
{
    const ManagedSnapshotMetadata metadata { .snapshotID = QUuid::createUuid(),
                                             .backend = ManagedSnapshotMetadata::Backend::localPostgreSQL,
                                             .createdAt = currentTimestamp() };
    save({ .connection = { .name = "Lost",
                           .host = "127.0.0.1",
                           .port = 1,
                           .user = "me",
                           .database = "brindle_snapshot_1",
                           .managedSnapshot = metadata },
           .password = "unused" });
    open();
    waitUntilIdle();
    for (const QString &choice : { "Cancel", "Remove from List" }) {
        askToDelete("Lost");
        answer("Delete Snapshot");
        ASSERT_TRUE(eventually([this] { return frontSheet() != sheet.data(); }));
        const QString question = visibleTexts(frontSheet()).join(' ');
        EXPECT_THAT(question.toStdString(), testing::HasSubstr("Connection refused"));
        EXPECT_THAT(question.toStdString(), testing::HasSubstr("brindle_snapshot_1 on 127.0.0.1:1 then stays"));
        EXPECT_EQ(connections.connections().size(), 1);
        savePictures(&window, "snapshots-gone");
        answer(choice);
        waitUntilIdle();
    }
    EXPECT_TRUE(connections.connections().isEmpty());
    EXPECT_THAT(visibleTexts(sheet), Contains("No local snapshots"));
}

TEST_F(SnapshotManager, StopsStartsCleansAndDeletesInDocker)
{
    SKIP_WITHOUT_CONTAINERS();
    const Connection snapshot = save(newContainer());
    saveWithoutContainer("Gone");
    saveWithoutContainer("Old"); // another container has that name
    const QStringList labels = labelArguments(QUuid::createUuid());
    docker(QStringList { "volume", "create" } + labels + QStringList { "brindle-snapshot-0a1b2c3d-data" });
    docker(QStringList { "create", "--name", "old", "--volume", "old-data:/data" } + labels
           + QStringList { ContainerEngine::image() });
    wait(connections.connect(snapshot));
    open();
    waitUntilIdle();
    EXPECT_EQ(offers("Copy"), "Running, Open, Stop");
    EXPECT_EQ(offers("Gone"), "Missing");
    EXPECT_EQ(offers("Old"), "Ownership mismatch");
    savePictures(&window, "snapshots-docker");

    clickButton(row("Copy"), "Stop");
    EXPECT_EQ(offers("Copy"), "Running");
    QTest::keyClick(sheet, Qt::Key_Escape);
    ASSERT_EQ(frontSheet(), sheet.data());
    savePictures(&window, "snapshots-busy");
    waitUntilIdle();
    EXPECT_EQ(offers("Copy"), "Stopped, Open, Start");
    EXPECT_FALSE(connections.activeConnection());
    clickButton(row("Copy"), "Start");
    waitUntilIdle();
    EXPECT_EQ(offers("Copy"), "Running, Open, Stop");

    clickButton(sheet, "Clean Orphans…");
    answer("Clean Orphans");
    waitUntilIdle();
    EXPECT_THAT(
        visibleTexts(sheet),
        Contains("Cleaned 1 orphaned resource(s); skipped 2 because ownership could not be safely reverified."));
    EXPECT_FALSE(findButton(sheet, "Clean Orphans…")->isEnabled());

    clickButton(sheet, "Delete All Snapshots…");
    answer("Delete All Snapshots");
    waitUntilIdle();
    EXPECT_THAT(visibleTexts(sheet), IsSupersetOf({ "Deleted 3 local snapshots.", "No local snapshots" }));
    EXPECT_THAT(ContainerEngine::contents(), testing::UnorderedElementsAre("old", "old-data"));
    savePictures(&window, "snapshots-notice");
}

TEST_F(SnapshotManager, CleansNothingThatAnUnreadableConnectionsFileMayClaim)
{
    SKIP_WITHOUT_CONTAINERS();
    docker(QStringList { "volume", "create" } + labelArguments(QUuid::createUuid()) + QStringList { "precious" });
    const QString file = applicationSupportFolder() + "/connections.json";
    writeFileAtomically(file, QByteArray(R"([{"name": "Cut o)"));
    ConnectionManager damaged;
    LocalSnapshotManagerViewModel model(damaged);
    wait(model.refresh());
    EXPECT_FALSE(model.canCleanOrphans());

    damaged.saveConnection({ .name = "New" }); // moves the file aside
    wait(model.refresh());
    EXPECT_FALSE(model.canCleanOrphans());
    EXPECT_EQ(model.inventory()->orphanedResources.value(0).cleanupBlockReason,
              "May belong to a snapshot saved in connections.json.unreadable, which could not be read.");

    QFile::remove(file + ".unreadable");
    wait(model.refresh());
    EXPECT_TRUE(model.canCleanOrphans());
}

TEST_F(SnapshotManager, AnEngineThatCannotListIsQuotedAndNothingCountsAsMissing)
{
    HttpServer engine;
    engine.replyWith([](const HttpServer::Request &request) -> HttpServer::Reply {
        if (request.path.contains("/containers/"))
            return { .body = "the store is locked", .status = 500 };
        return { .body = request.method == "HEAD" ? "" : R"({"ServerVersion": "1"})", .isChunked = false };
    });
    qputenv("DOCKER_HOST", engine.url().replace("http", "tcp").toUtf8());
    saveWithoutContainer("Boxed");
    open();
    waitUntilIdle();
    EXPECT_THAT(visibleTexts(sheet), Contains("Docker inspection incomplete"));
    EXPECT_EQ(visibleTexts(sheet).filter("the store is locked").size(), 1);
    EXPECT_EQ(offers("Boxed"), "Inspection failed");
    savePictures(&window, "snapshots-incomplete");
}

TEST_F(SnapshotManager, AnOlderRefreshNeverReplacesANewerOne)
{
    LocalSnapshotManagerViewModel model(connections);
    QList<qsizetype> shownCounts;
    QObject::connect(&model, &LocalSnapshotManagerViewModel::changed, [&] {
        if (model.inventory())
            shownCounts << model.inventory()->snapshots.size();
    });
    auto older = model.refresh();
    connections.saveConnection({ .name = "New", .managedSnapshot = ManagedSnapshotMetadata() });
    wait(model.refresh());
    wait(std::move(older));
    EXPECT_THAT(shownCounts, testing::ElementsAre(1));
    EXPECT_FALSE(model.isRefreshing());
}
