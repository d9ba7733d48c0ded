#include "connectioneditor/prompts/OpenTransactionQuestion.h"

#include "connections/ConnectionManager.h"
#include "model/engine/UserTransactionState.h"
#include "platform/Await.h"
#include "ui/Alerts.h"

QCoro::Task<bool> confirmLeavingSession(const ConnectionManager *manager, QWidget *view)
{
    const auto session = manager->activeEngineAs<UserTransactionState>();
    if (!session || !session->hasOpenTransaction())
        co_return true;
    const QString explanation = QString("A transaction is open on “%1”. What it has changed is lost unless you run "
                                        "COMMIT first.")
                                    .arg(manager->activeConnection()->name);
    co_return co_await asTask(confirmDestructive(view, "Roll back the open transaction?", explanation, "Roll Back"));
}
