/*
 * Checks copies of a database that live in a Docker container, from the choice of image to the
 * removal of container and volume. One test needs no engine and expects each operation to report
 * its absence; those that create containers start with a guard that skips them when none can be
 * used. They drive the product functions, then ask the engine itself through docker() and
 * contents(), so a wrong belief in the product code cannot hide a leftover. The last test swaps
 * the docker client for a script with canned output to reach the parsers.
 */
#include "snapshot/copy/provisioning/docker/DockerDestination.h"

#include "support/SnapshotDestinations.h"
#include "connections/ConnectionManager.h"
#include "snapshot/copy/provisioning/LocalSnapshotCapabilities.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/docker/DockerCommands.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "snapshot/copy/provisioning/docker/DockerQueries.h"
#include "snapshot/copy/provisioning/docker/ManagedContainer.h"
#include "support/ContainerEngine.h"
#include "support/KeyRing.h"

using ContainerEngine::contents;
using ContainerEngine::docker;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using Failure = LocalSnapshotProvisioningError;

TEST(SnapshotPostgreSQLRuntime, ChoosesTheImageThatCanTakeTheSource)
{
    // The host decides before the extensions do: postgis on a Supabase host still gives the
    // Supabase image, while on localhost it gives the PostGIS one. Host matching ignores case and
    // needs a real domain boundary, so notsupabase.co counts as an ordinary server. An extension
    // such as supabase_vault selects the Supabase image even for localhost.
    const std::tuple<QString, int, QSet<QString>, QString> cases[] {
        { "db.example.com", 14, {}, "postgres:14-alpine" },
        { "notsupabase.co", 17, { "postgis" }, "postgis/postgis:17-3.5-alpine" },
        { "localhost", 18, { "postgis" }, "postgis/postgis:18-3.6-alpine" },
        { "DB.X.SUPABASE.CO", 15, { "postgis" }, "supabase/postgres:15.14.1.173" },
        { "eu.pooler.supabase.com", 17, {}, "supabase/postgres:17.6.1.173" },
        { "localhost", 17, { "supabase_vault" }, "supabase/postgres:17.6.1.173" },
    };
    for (const auto &[host, major, extensions, image] : cases)
        EXPECT_EQ(SnapshotPostgreSQLRuntime::resolve({ .host = host }, major, extensions).dockerImage, image);
    // No image is offered for this pair, and the resolver must throw instead of falling back to a
    // plain image that lacks the extension.
    EXPECT_THROW(SnapshotPostgreSQLRuntime::resolve({}, 16, { "supabase_vault" }), Failure);
}

TEST(DockerDestination, WithoutAnEngineNothingIsMadeAndNoSnapshotForgotten)
{
    // There is no container guard here, because these expectations hold just when no engine
    // answers.
    EXPECT_EQ(wait(LocalSnapshotCapabilities::detect()), (LocalSnapshotCapabilities { false, true }));
    EXPECT_EQ(failureOf([] { newContainer(); }), Failure::dockerUnavailable().message());

    ConnectionManager manager;
    const Connection snapshot { .managedSnapshot = ManagedSnapshotMetadata { .dockerContainer = "copy" } };
    manager.saveConnection(snapshot);
    EXPECT_EQ(failureOf([&] { wait(deleteManagedSnapshotConnection(snapshot, &manager)); }),
              Failure::dockerUnavailable().message());
    // A deletion that fails must keep the saved connection, or the user would lose track of a
    // container that may still exist.
    EXPECT_EQ(manager.connections().size(), 1);
    // Stopping is tolerant where deleting is not: an exception here would fail the test.
    wait(stopManagedSnapshotContainers(manager.connections()));
}

TEST(DockerDestination, KeepsItsDataAndPortOverAStopUntilItIsDeleted)
{
    SKIP_WITHOUT_CONTAINERS();
    KeyRing::use();
    EXPECT_EQ(wait(LocalSnapshotCapabilities::detect(99)), (LocalSnapshotCapabilities { true, false }));
    EXPECT_TRUE(wait(dockerImageIsPresent(runtimeFor({ "postgis" }).dockerImage)));
    EXPECT_FALSE(wait(dockerImageIsPresent("postgres:1-alpine")));

    const auto destination = newContainer();
    const Connection &connection = destination.connection;
    const QString container = *connection.dockerContainer;
    EXPECT_EQ(destination.password.size(), 43);
    // The published port is bound to the loopback address, so other machines cannot reach the
    // copy.
    EXPECT_EQ(docker({ "port", container, "5432/tcp" }), "127.0.0.1:" + QString::number(connection.port));
    queryIn(destination, "CREATE TABLE kept AS SELECT 42");

    ConnectionManager manager;
    wait(registerProvisionedDestination(destination, &manager));
    wait(manager.connect(connection));
    wait(stopManagedSnapshot(connection, &manager));
    EXPECT_FALSE(manager.activeConnection());
    // Without a given password and with none to be read, the start fails, and the empty list of
    // running containers below shows that the container was not left running.
    EXPECT_THAT(failureOf([&] { wait(startManagedSnapshotContainer(connection, std::nullopt)); }).toStdString(),
                HasSubstr("The key ring did not give the password"));
    EXPECT_EQ(docker({ "ps", "--quiet" }), "");

    wait(startManagedSnapshot(connection));
    // This uses the connection details from before the stop, so it proves both that the table
    // survived and that the port is unchanged.
    EXPECT_EQ(queryIn(destination, "TABLE kept"), "42");
    EXPECT_THAT(failureOf([&] { wait(startManagedSnapshotContainer(connection, "wrong")); }).toStdString(),
                HasSubstr("password authentication failed"));
    // Just the saved port is altered, while the container keeps its real one. The start compares
    // the two and refuses, since connecting to port 5 could reach some other server.
    Connection moved = connection;
    moved.port = 5;
    EXPECT_THAT(failureOf([&] { wait(startManagedSnapshot(moved)); }).toStdString(),
                HasSubstr("Expected 127.0.0.1:5, got 127.0.0.1:"));

    wait(deleteManagedSnapshotConnection(connection, &manager));
    EXPECT_EQ(contents(), QStringList());
    EXPECT_TRUE(manager.connections().isEmpty());
    EXPECT_THAT(failureOf([&] { wait(startManagedSnapshot(connection)); }).toStdString(),
                HasSubstr("no longer exists"));
}

TEST(DockerDestination, AFailureOrAStopLeavesNothing)
{
    SKIP_WITHOUT_CONTAINERS();
    EXPECT_EQ(failureOf([] { wait(provisionDockerDestination({}, runtimeFor(), { "zebra", "aardvark" }, "Copy")); }),
              Failure::unsupportedDockerExtensions({ "aardvark", "zebra" }).message());
    EXPECT_EQ(contents(), QStringList());

    SnapshotPostgreSQLRuntime broken = runtimeFor();
    // PostgreSQL reserves role names that begin with pg_, so the server's first initialisation
    // fails and the container exits. The error has to carry the end of the container's log, which
    // is read before the container is removed.
    broken.bootstrapUser = "pg_reserved";
    EXPECT_THAT(failureOf([&] { newContainer(broken); }).toStdString(),
                testing::ContainsRegex("has stopped by itself. Its log ends with:\n.*superuser name \"pg_reserved\""));
    EXPECT_EQ(contents(), QStringList());

    std::stop_source stop;
    auto provisioning = provisionDockerDestination({}, runtimeFor(), {}, "Copy", stop.get_token());
    // The stop must come once there is something to clean up. The --all option also counts a
    // container that has been created but is not running yet.
    ASSERT_TRUE(eventually([] { return !docker({ "ps", "--all", "--quiet" }).isEmpty(); }));
    stop.request_stop();
    EXPECT_THROW(wait(std::move(provisioning)), UserCancelled);
    EXPECT_EQ(contents(), QStringList());
}

TEST(DockerDestination, OnlyWhatProvesToBeTheSnapshotsOwnIsListedOrRemoved)
{
    SKIP_WITHOUT_CONTAINERS();
    const QUuid id = QUuid::createUuid();
    const QString image = ContainerEngine::image();
    const ManagedSnapshotMetadata snapshot { .snapshotID = id, .dockerContainer = "copy", .dockerVolume = "copy-data" };

    // Strangers under the snapshot's names.
    docker({ "create", "--name", "copy", "-v", "copy-data:/data", image });
    EXPECT_THAT(failureOf([&] { wait(removeManagedDockerResources(snapshot)); }).toStdString(),
                HasSubstr("refused to modify legacy Docker volume copy-data"));
    // One more digit changes the value of the last label while the other labels stay valid, so a
    // partial match has to be rejected.
    QStringList ofAnotherUser = labelArguments(QUuid::createUuid());
    ofAnotherUser.last() += '1';
    docker(QStringList { "volume", "create" } << ofAnotherUser << "theirs");
    // Unlike the call before, this one returns normally, yet it removes neither the unlabelled
    // container nor the volume with the foreign label.
    wait(removeManagedDockerResources({ .snapshotID = id, .dockerContainer = "copy", .dockerVolume = "theirs" }));
    EXPECT_THAT(contents(), UnorderedElementsAre("copy", "copy-data", "theirs"));

    // Its own container vouches for a data volume without labels.
    docker({ "rm", "copy" });
    docker(QStringList { "create", "--name", "copy", "-v", "copy-data:/data" } << labelArguments(id) << image);
    EXPECT_EQ(wait(listSnapshotContainers(dockerClient())).at(0).snapshotID, id);
    // The volume carries no labels, so the listing omits it. It is still removed below, because
    // the container with the right snapshot ID mounts it under the recorded name.
    EXPECT_TRUE(wait(listSnapshotVolumes(dockerClient())).isEmpty());
    wait(removeManagedDockerResources(snapshot));
    EXPECT_EQ(contents(), QStringList("theirs"));
}

TEST(DockerQueries, AGarbledAnswerGivesNoHalfTruth)
{
    const auto dockerSaying = [](const QByteArray &answer) {
        // The quoted END keeps the shell from expanding anything in the answer, and the script
        // prints it whatever arguments it gets.
        return writeScript(TestRun::makeFolder() + "/docker", "cat <<'END'\n" + answer + "\nEND");
    };
    // The row has a name, a user ID and an identifier that does not parse. The volume is still
    // listed, but without a snapshot ID.
    const QByteArray own = "a\t" + QByteArray::number(getuid()) + "\tno identifier\n";
    EXPECT_EQ(wait(listSnapshotVolumes(dockerSaying(own))), (QList<DockerVolumeInfo> { { "a" } }));
    // A second row without its fields makes the whole listing fail, so that a caller never takes a
    // partial inventory for a complete one.
    EXPECT_THAT(failureOf([&] { wait(listSnapshotVolumes(dockerSaying(own + "b"))); }).toStdString(),
                HasSubstr("could not parse Docker's volume inventory"));

    // Units are decimal, so 12.3kB is 12,300 bytes. Here -1 means that no size was reported:
    // binary units, a space before the unit and text are rejected, and so is 99999999TB, which is
    // about 10^20 bytes and overflows a signed 64-bit integer.
    const std::pair<QByteArray, qint64> sizes[] { { "0B", 0 },          { "12", 12 },   { "12.3kB", 12'300 },
                                                  { "1.5GB", 1.5e9 },   { "2GiB", -1 }, { "1.5 GB", -1 },
                                                  { "99999999TB", -1 }, { "N/A", -1 } };
    for (const auto &[text, bytes] : sizes) {
        const QString client = dockerSaying(R"({"Volumes":[{"Name":"a","Size":")" + text + "\"}]}");
        EXPECT_EQ(wait(volumeDiskUsage(client)).value("a", -1), bytes) << text.data();
    }
    // In the last report the entry for b has no size, and that discards the good entry for a as
    // well.
    for (const char *report :
         { "oops", R"({"Volumes":null})", R"({"Volumes":[{"Name":"a","Size":"1"},{"Name":"b"}]})" })
        EXPECT_TRUE(wait(volumeDiskUsage(dockerSaying(report))).isEmpty()) << report;
}
