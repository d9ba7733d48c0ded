#pragma once

// The names and labels of a snapshot's container and volume. A name proves nothing: only the labels tell whose it is.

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

/// Each as NAME=VALUE.
inline QStringList labelsOfOwnSnapshots()
{
    return { QString(snapshotMarkerLabel) + "=true", QString(snapshotUserLabel) + '=' + QString::number(getuid()) };
}

inline QStringList labelsOfSnapshot(const QUuid &snapshotID)
{
    return labelsOfOwnSnapshots() << QString(snapshotIDLabel) + '=' + uuidText(snapshotID);
}

/// The arguments that put those labels on a new container or volume.
inline QStringList labelArguments(const QUuid &snapshotID)
{
    QStringList arguments;
    for (const QString &label : labelsOfSnapshot(snapshotID))
        arguments << "--label" << label;
    return arguments;
}
