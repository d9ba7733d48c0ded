#pragma once

// The names and labels of a snapshot's container and volume. A name proves nothing: only the labels tell whose it is.

#include "platform/Settings.h"
#include "platform/UUID.h"

#include <QStringList>
#include <unistd.h>

inline constexpr auto snapshotMarkerLabel = "com.brindle.local-snapshot";
inline constexpr auto snapshotIDLabel = "com.brindle.snapshot.id";
/// One engine serves all users of a machine, and another user's snapshot is no orphan.
inline constexpr auto snapshotUserLabel = "com.brindle.user";

inline QString snapshotContainerName(const QUuid &snapshotID)
{
    return "brindle-snapshot-" + snapshotID.toString(QUuid::Id128).left(8);
}

inline QString dataVolumeName(const QString &containerName) { return containerName + "-data"; }

/// What a container calls the machine that it runs on. Podman's name for it is "host.containers.internal".
inline const SettingKey<QString> dockerHostAlias { "dockerHostAlias", "host.docker.internal" };

/// The arguments that put the labels on a new container or volume.
inline QStringList labelArguments(const QUuid &snapshotID)
{
    return { "--label", QString("%1=true").arg(snapshotMarkerLabel),
             "--label", QString("%1=%2").arg(snapshotIDLabel, uuidText(snapshotID)),
             "--label", QString("%1=%2").arg(snapshotUserLabel).arg(getuid()) };
}
