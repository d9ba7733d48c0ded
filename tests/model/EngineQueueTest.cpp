#include "model/IdleEngine.h"
#include "model/engine/RequestOwner.h"
#include "support/Testing.h"

#include <latch>
#include <semaphore>

namespace {

TEST(EngineQueue, DropsAWaitingJobAtOnceAndRepeatsALostCancel)
{
    const auto engine = std::make_shared<IdleEngine>();
    std::latch started(1), cancelledTwice(2);
    const auto running = engine->queue.run({}, [&](std::stop_token stop) {
        const CancelOnStop canceller(stop, [&cancelledTwice] {
            if (!cancelledTwice.try_wait())
                cancelledTwice.count_down();
        });
        started.count_down();
        cancelledTwice.wait();
        throw DatabaseError::queryFailed("canceling statement");
    });
    std::stop_source source;
    const auto waiting = engine->queue.run(source.get_token(), [](std::stop_token) { ADD_FAILURE(); });
    started.wait();

    source.request_stop();
    EXPECT_EQ(failureOf([&] { wait(waiting); }), "Query was cancelled");
    EXPECT_FALSE(running.isFinished());

    engine->queue.stopAll();
    EXPECT_EQ(failureOf([&] { wait(running); }), "Query was cancelled");
    EXPECT_FALSE(wait(engine->queue.run({}, [](std::stop_token stop) { return stop.stop_requested(); })));
}

TEST(EngineQueue, StopsTheAgentsForWhichTheUserWouldWait)
{
    const auto engine = std::make_shared<IdleEngine>();
    std::binary_semaphore started(0);
    const auto sleep = [&] {
        return engine->queue.run({}, [&started](std::stop_token stop) {
            started.release();
            while (!stop.stop_requested())
                std::this_thread::yield();
            throw DatabaseError::queryFailed("canceling statement");
        });
    };
    const auto answer = [&engine] { return engine->queue.run({}, [](std::stop_token) { return 7; }); };
    const auto running = requestFor(RequestOwner::agent, sleep), waiting = requestFor(RequestOwner::agent, sleep);
    const auto programs = requestFor(RequestOwner::program, answer);
    started.acquire();

    const std::pair<RequestOwner, QFuture<void>> cases[]
        = { { RequestOwner::user, running }, { RequestOwner::userInTurn, waiting } };
    for (const auto &[users, agents] : cases) {
        EXPECT_FALSE(agents.isFinished());
        EXPECT_EQ(wait(requestFor(users, answer)), 7);
        EXPECT_TRUE(failureOf([&] { wait(agents); }).contains("the user needed this connection"));
    }
    EXPECT_EQ(wait(programs), 7);
}

TEST(EngineQueue, LetsTheUserPassWhatTheProgramReads)
{
    using enum RequestOwner;
    const std::pair<std::vector<RequestOwner>, std::vector<int>> cases[] {
        { { program, user, program, user }, { 1, 3, 0, 2 } },
        // What the program was to read outside a transaction is not read inside it.
        { { program, userInTurn, user, program }, { 0, 1, 2, 3 } },
        { { program, user, program, userInTurn }, { 1, 0, 2, 3 } },
    };
    for (const auto &[owners, expected] : cases) {
        const auto engine = std::make_shared<IdleEngine>();
        std::latch isAsked(1);
        engine->queue.run({}, [&](std::stop_token) { isAsked.wait(); });
        std::vector<int> order;
        QList<QFuture<void>> requests;
        for (int number = 0; number < int(owners.size()); ++number) {
            const auto note = [&order, number](std::stop_token) { order.push_back(number); };
            requests << requestFor(owners[number], [&] { return engine->queue.run({}, note); });
        }
        isAsked.count_down();
        for (const QFuture<void> &request : requests)
            wait(request);
        EXPECT_EQ(order, expected);
    }
}

TEST(EngineQueue, ReadsForTheProgramOnceTheUserPauses)
{
    const auto engine = std::make_shared<IdleEngine>();
    std::vector<QString> order;
    const auto ask = [&](RequestOwner owner, const QString &name) {
        return requestFor(
            owner, [&] { return engine->queue.run({}, [&order, name](std::stop_token) { order.push_back(name); }); });
    };
    wait(ask(RequestOwner::user, "CREATE TABLE"));
    const auto programs = ask(RequestOwner::program, "schema");
    wait(ask(RequestOwner::user, "SELECT"));
    wait(programs);
    EXPECT_THAT(order, testing::ElementsAre("CREATE TABLE", "SELECT", "schema"));
}

}
