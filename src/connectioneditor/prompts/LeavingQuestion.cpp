#include "connectioneditor/prompts/LeavingQuestion.h"

#include "platform/waiting/Await.h"
#include "ui/overlays/Alerts.h"

// Each is taken back through the asker once its work is over.
QCoro::Task<bool> askBeforeLeaving(const UnfinishedWork &work)
{
    if (work.isRunningScript && work.isOutOfReach) {
        const QString explanation
            = QString("“%1” does not answer. It may still carry out what runs there.").arg(work.connectionName);
        return asTask(
            confirmDestructive(frontWindow(), "Leave the running query?", explanation, "Leave", alwaysSo, work.asker));
    }
    if (work.isRunningScript) {
        const QString explanation
            = QString("%1 is still running on “%2”. What it has committed so far stays, and the rest is not done.%3")
                  .arg(work.isAgents ? "A query of an AI agent" : "A query", work.connectionName,
                       work.hasOpenTransaction ? " The open transaction is rolled back." : "");
        return asTask(
            confirmDestructive(frontWindow(), "Stop the running query?", explanation, "Stop", alwaysSo, work.asker));
    }
    const char *explanation = work.isOutOfReach
        ? "A transaction is open on “%1”, which does not answer. What it has changed is lost."
        : "A transaction is open on “%1”. What it has changed is lost unless you run COMMIT first.";
    return asTask(confirmDestructive(frontWindow(), "Roll back the open transaction?",
                                     QString(explanation).arg(work.connectionName), "Roll Back", alwaysSo, work.asker));
}
