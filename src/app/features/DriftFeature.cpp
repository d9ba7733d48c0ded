#include "app/features/Features.h"
#include "drift/check/fix/FixRunner.h"
#include "drift/views/DriftViewController.h"
#include "drift/views/PrismaConsentSheet.h"
#include "ui/Layouts.h"

#include <QCoroSignal>

using namespace std::chrono_literals;

/// A check that is stopped still has its temporary files to remove.
static QCoro::Task<> endChecks(DriftChecker *checker)
{
    checker->setProject({});
    if (checker->isChecking())
        co_await qCoro(checker, &DriftChecker::isCheckingChanged);
}

void addDrift(Services &services, MainWindowController &window)
{
    DriftChecker &checker = services.drift;
    checker.observeDriftNotifications();
    checker.setConsentPrompt(std::bind_front(askForPrismaConsent, &window));
    // After a fix above all: the sidebar must not contradict the Drift tab.
    QObject::connect(&checker, &DriftChecker::liveSchemaRead, &services.connections,
                     [&connections = services.connections](const QUuid &id, const SchemaInfo &schema) {
                         if (connections.engineOf<DatabaseEngine>(id))
                             connections.refreshSchema(schema);
                     });
    services.quitSteps.add(QuitSteps::Stage::endWork, "Stopping drift checks", 2s,
                           std::bind_front(endChecks, &checker));

    const auto isOpen = [&connections = services.connections](const QUuid &id) {
        return connections.engineOf<DatabaseEngine>(id) != nullptr;
    };
    auto *fixes = new FixRunner(isOpen, &services.owner);
    services.quitSteps.addQuestions(std::bind_front(quitQuestionsDuringFix, fixes));
    services.quitSteps.add(QuitSteps::Stage::endWork, "Stopping the fix", 3s, std::bind_front(&FixRunner::stop, fixes));

    services.tabFactory.add(TabKind::Type::drift, [&, fixes](const TabModel &tab) {
        auto *content = new TabViewController(tab, services.tabs);
        stackFlush(content, { new DriftViewController(checker, *fixes, content->connectionId()) });
        return content;
    });
}
