/*
 * Words a snapshot's metadata for the user: one line that describes it, the part of that line
 * about replaced columns, and a warning after a deletion that failed. Nothing is kept between
 * calls, and facts that are not known are left out.
 */
#include "model/connection/SnapshotSummary.h"

#include "platform/text/CountText.h"
#include "platform/text/TimeText.h"

QString privacySummary(qint64 replacedColumns, qint64 keptColumns)
{
    const QString replaced = (replacedColumns == 0 ? "No columns" : counted(replacedColumns, "column")) + " replaced";
    return keptColumns == 0 ? replaced : replaced + ", " + groupedDigits(keptColumns) + " kept that may be private";
}

QString summaryOf(const ManagedSnapshotMetadata &snapshot)
{
    QStringList parts;
    if (snapshot.sourceConnectionName)
        parts << "From " + *snapshot.sourceConnectionName;
    // The two counts show together or not at all: with 1,234 rows known but no table count,
    // neither is named.
    if (snapshot.rowCount && snapshot.tableCount)
        parts << counted(*snapshot.rowCount, "row") << counted(*snapshot.tableCount, "table");
    if (snapshot.replacedColumnCount && snapshot.keptColumnCount)
        parts << privacySummary(*snapshot.replacedColumnCount, *snapshot.keptColumnCount);
    parts << relativeTimeText(snapshot.createdAt, RelativeStyle::abbreviated).replace(' ', QChar::Nbsp);
    return parts.join(" · ");
}

QString leftBehindText(const Connection &snapshot)
{
    // Read without a test, so the caller must pass a connection that has managedSnapshot set.
    const ManagedSnapshotMetadata &metadata = *snapshot.managedSnapshot;
    QString place = QString("Its database %1 on %2:%3 then stays, unless that server")
                        .arg(snapshot.database, snapshot.host)
                        .arg(snapshot.port);
    // Docker replaces the whole sentence, since there a container and a volume stay rather than a
    // database.
    if (metadata.backend == ManagedSnapshotMetadata::Backend::docker) {
        place = "Its container " + metadata.dockerContainer.value_or("")
            + " and its data volume then stay, unless that Docker";
    }
    return "If this cannot be mended, you can still remove the snapshot from the list. " + place + " is gone for good.";
}
