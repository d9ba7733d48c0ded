#include "connectioneditor/prompts/LeavingQuestion.h"

#include "model/engine/SessionWork.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"

#include <QDialog>

TEST(LeavingQuestion, AnAgentsQueryThatEndsByItselfIsInNobodysWay)
{
    QWidget window;
    window.show();
    const SQLTestDatabase database(DatabaseType::sqlite);
    ConnectionManager manager;
    const auto ask = std::bind_front(askBeforeLeaving, &manager, &window);
    manager.hooks().confirmLeaving = ask;
    wait(manager.connect(database.connection));
    SessionWork &work = manager.activeEngine()->work();
    for (const RequestOwner owner : { RequestOwner::agent, RequestOwner::user }) {
        const bool isAgents = owner == RequestOwner::agent;
        auto running = work.begin("UPDATE t SET id = 1", {}, owner);
        auto leaving = manager.confirmLeaving("“North” was not opened");
        ASSERT_TRUE(eventually([] { return frontSheet(); }));
        EXPECT_TRUE(work.isClosedToAgents());
        running.reset();
        EXPECT_EQ(wait(std::move(leaving)) != nullptr, isAgents);
        EXPECT_FALSE(work.isClosedToAgents());
    }
}
