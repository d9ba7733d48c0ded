/*
 * Checks the inventory that matches saved snapshots with the containers and volumes Docker holds,
 * and the clean-up of those that no saved snapshot accounts for. The helpers build saved records
 * and real Docker resources separately, so a test can make the two disagree. inspect() gives each
 * snapshot a state and lists the orphans, and that list is passed to cleanUpOrphans(), which has
 * to verify each entry again because Docker may have changed in between.
 */
#include "snapshot/copy/provisioning/LocalSnapshotResourceManager.h"
#include "snapshot/copy/provisioning/docker/DockerNames.h"
#include "support/ContainerEngine.h"

using ContainerEngine::docker;
using LocalSnapshotResourceManager::CleanUpCounts;
using LocalSnapshotResourceManager::cleanUpOrphans;
using LocalSnapshotResourceManager::inspect;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

using State = LocalSnapshotResourceState;
using Backend = ManagedSnapshotMetadata::Backend;

// The age matters because the inventory is expected to list the newest snapshot first. Container
// and volume names are filled in for the Docker backend alone.
Connection savedSnapshot(const QString &name, int hoursOld, Backend backend = Backend::docker)
{
    ManagedSnapshotMetadata metadata { .snapshotID = QUuid::createUuid(), .backend = backend };
    if (backend == Backend::docker) {
        metadata.dockerContainer = name;
        metadata.dockerVolume = dataVolumeName(name);
    }
    return { .name = name,
             .createdAt = currentTimestamp() - std::chrono::hours(hoursOld),
             .managedSnapshot = metadata };
}

void createVolume(const QString &name, const QStringList &labels)
{
    docker(QStringList { "volume", "create" } + labels + QStringList { name });
}

// The container is created but never started, which is why a sound one is reported as stopped.
// Options must come before the image, as Docker takes whatever follows it as the command to run.
void createContainer(const QString &name, const QStringList &options)
{
    docker(QStringList { "create", "--name", name } + options + QStringList { ContainerEngine::image() });
}

QList<std::pair<QString, State>> statesIn(const LocalSnapshotResourceInventory &inventory)
{
    QList<std::pair<QString, State>> states;
    for (const ManagedLocalSnapshotResource &snapshot : inventory.snapshots)
        states.append({ snapshot.connection.name, snapshot.state });
    return states;
}

}

TEST(ResourceInventory, WithoutDockerListsWhatIsSavedAndCleansNothing)
{
    // The plain connection has no snapshot metadata and is left out. The boxed snapshot is one
    // hour old and the local one two, so boxed comes first.
    const auto inventory = wait(inspect(
        { savedSnapshot("local", 2, Backend::localPostgreSQL), { .name = "plain" }, savedSnapshot("boxed", 1) }));
    EXPECT_FALSE(inventory.dockerAvailable);
    EXPECT_FALSE(inventory.inspectionError);
    EXPECT_THAT(statesIn(inventory),
                ElementsAre(Pair("boxed", State::dockerUnavailable), Pair("local", State::localDatabase)));
    EXPECT_TRUE(failureOf([] { wait(cleanUpOrphans({})); }).startsWith("Docker is not available."));
}

TEST(ResourceInventory, KnowsASnapshotByItsLabelsNeverByItsName)
{
    SKIP_WITHOUT_CONTAINERS();
    const QList<Connection> saved { savedSnapshot("gone", 4), savedSnapshot("sound", 1), savedSnapshot("taken", 2),
                                    savedSnapshot("twice", 3) };
    const auto labelsOf = [&saved](int index) { return labelArguments(saved[index].managedSnapshot->snapshotID); };
    // Index 1 is the snapshot saved as sound. Its container has another name but the right labels,
    // and so it is found.
    createContainer("renamed", labelsOf(1));
    createVolume("sound-data", labelsOf(1));
    createContainer("taken", {});
    createVolume("taken-data", {});
    // Two containers claim the same snapshot ID, so neither can be trusted to be the right one,
    // even though the first has the expected name.
    createContainer("twice", labelsOf(3));
    createContainer("twice-again", labelsOf(3));

    const auto inventory = wait(inspect(saved));
    ASSERT_THAT(statesIn(inventory),
                ElementsAre(Pair("sound", State::stopped), Pair("taken", State::ownershipMismatch),
                            Pair("twice", State::ownershipMismatch), Pair("gone", State::missing)));
    EXPECT_TRUE(inventory.snapshots[0].image.value_or(QString()).contains("postgres"));
    EXPECT_TRUE(inventory.snapshots[0].diskBytes);
    EXPECT_FALSE(inventory.snapshots[1].diskBytes);
    // The extra containers are no orphans, since their snapshot ID belongs to a saved connection.
    EXPECT_TRUE(inventory.orphanedResources.isEmpty());
}

TEST(ResourceInventory, CleansOnlyOrphansThatStillProveToBeOurs)
{
    SKIP_WITHOUT_CONTAINERS();
    const QStringList labels = labelArguments(QUuid::createUuid());
    // replaceInStrings changes the list it is called on, hence the copy. A 9 in front of the user
    // ID turns 1000 into 91000, and below an x makes the snapshot ID unreadable.
    const QStringList ofAnotherUser
        = QStringList(labels).replaceInStrings(snapshotUserLabel + QString("="), snapshotUserLabel + QString("=9"));
    const QStringList garbled
        = QStringList(labels).replaceInStrings(snapshotIDLabel + QString("="), snapshotIDLabel + QString("=x"));
    createVolume("left-data", labels);
    createContainer("left", labels + QStringList { "--volume", "left-data:/data" });
    // Docker creates old-data by itself for this mount, without labels, whereas left-data already
    // exists with them.
    createContainer("old", labels + QStringList { "--volume", "old-data:/data" });
    createContainer("swapped", labels);
    createContainer("garbled", garbled);
    createContainer("neighbour", ofAnotherUser);
    createVolume("a-swapped", labels);
    createVolume("a-vanished", labels);
    createVolume("foreign", {});

    const auto orphans = wait(inspect({})).orphanedResources;
    QStringList lines;
    for (const OrphanLocalSnapshotResource &orphan : orphans)
        lines << orphan.name + (orphan.cleanupBlockReason ? ": " + *orphan.cleanupBlockReason : QString());
    // Containers come before volumes, each group sorted by name. The neighbour's container and the
    // unattached foreign volume do not appear.
    EXPECT_THAT(lines,
                ElementsAre("garbled: Snapshot ID ownership label is missing or invalid.", "left",
                            "old: Legacy unlabeled data volume requires manual cleanup.", "swapped", "a-swapped",
                            "a-vanished", "left-data", "old-data: Legacy unlabeled volume requires manual cleanup."));

    // The list is now out of date: one name belongs to an unlabelled container, one to a volume of
    // another snapshot, and one to nothing.
    docker({ "rm", "swapped" });
    createContainer("swapped", {});
    docker({ "volume", "rm", "a-swapped", "a-vanished" });
    createVolume("a-swapped", labelArguments(QUuid::createUuid()));
    // Of the eight entries just left and left-data are removed, the container first, as Docker
    // refuses to remove a volume in use. The three blocked entries and the three changed since the
    // listing make six skipped.
    EXPECT_EQ(wait(cleanUpOrphans(orphans)), (CleanUpCounts { .removed = 2, .skipped = 6 }));
    EXPECT_THAT(ContainerEngine::contents(),
                UnorderedElementsAre("garbled", "old", "swapped", "neighbour", "a-swapped", "old-data", "foreign"));
}
