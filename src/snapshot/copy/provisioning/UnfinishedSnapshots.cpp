#include "snapshot/copy/provisioning/UnfinishedSnapshots.h"

#include "connections/ConnectionSecrets.h"
#include "model/connection/ConnectionJson.h"
#include "platform/files/Folders.h"
#include "platform/Log.h"
#include "platform/json/JsonFile.h"
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"

static JsonFile noteFile() { return { applicationSupportFolder() + "/unfinished-snapshots.json", "LocalSnapshot" }; }

static QList<Connection> notedSnapshots(JsonFile &file)
{
    auto snapshots = file.load<QList<Connection>>().value_or(QList<Connection>());
    snapshots.removeIf([](const Connection &each) { return !each.managedSnapshot; });
    return snapshots;
}

void noteUnfinishedSnapshot(const Connection &snapshot)
{
    JsonFile file = noteFile();
    file.save(notedSnapshots(file) << snapshot);
}

void forgetUnfinishedSnapshot(const QUuid &snapshotID)
{
    JsonFile file = noteFile();
    QList<Connection> snapshots = notedSnapshots(file);
    if (snapshots.removeIf([&](const Connection &each) { return each.managedSnapshot->snapshotID == snapshotID; }) > 0)
        file.save(snapshots);
}

QCoro::Task<> dropUnfinishedSnapshots(QList<Connection> servers)
{
    JsonFile file = noteFile();
    for (const Connection &snapshot : notedSnapshots(file)) {
        const auto server = std::ranges::find(servers, snapshot.managedSnapshot->parentConnectionID, &Connection::id);
        // The owner is not asked for this.
        if (server == servers.end() || server->requiresTouchID)
            continue;
        try {
            const ConnectionSecrets secrets = co_await ConnectionSecrets::read(*server);
            co_await dropManagedLocalDatabase(snapshot, secrets.password);
        } catch (const std::exception &error) {
            logError("LocalSnapshot", "Failed to remove what is left of a snapshot: " + errorMessage(error));
        }
    }
}
