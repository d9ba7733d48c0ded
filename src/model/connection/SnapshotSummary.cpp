#include "model/connection/SnapshotSummary.h"

#include "platform/text/CountText.h"
#include "platform/text/TimeText.h"

QString summaryOf(const ManagedSnapshotMetadata &snapshot)
{
    QStringList parts;
    if (snapshot.sourceConnectionName)
        parts << "From " + *snapshot.sourceConnectionName;
    if (snapshot.rowCount && snapshot.tableCount)
        parts << counted(*snapshot.rowCount, "row") << counted(*snapshot.tableCount, "table");
    parts << relativeTimeText(snapshot.createdAt, RelativeStyle::abbreviated).replace(' ', QChar::Nbsp);
    return parts.join(" · ");
}
