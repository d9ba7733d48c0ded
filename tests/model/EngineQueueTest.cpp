#include "model/IdleEngine.h"
#include "model/engine/RequestOwner.h"
#include "support/Testing.h"

#include <latch>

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

TEST(EngineQueue, StopsAgentsAsSoonAsTheUserAsks)
{
    const auto engine = std::make_shared<IdleEngine>();
    const auto sleep = [&engine] {
        return engine->queue.run({}, [](std::stop_token stop) {
            while (!stop.stop_requested())
                std::this_thread::yield();
            throw DatabaseError::queryFailed("canceling statement");
        });
    };
    const auto answer = [&engine] { return engine->queue.run({}, [](std::stop_token) { return 7; }); };
    const auto running = requestFor(RequestOwner::agent, sleep), waiting = requestFor(RequestOwner::agent, sleep);
    const auto programs = requestFor(RequestOwner::program, answer);
    EXPECT_FALSE(waiting.isFinished());

    EXPECT_EQ(wait(requestFor(RequestOwner::user, answer)), 7);
    for (const auto &agents : { running, waiting })
        EXPECT_TRUE(failureOf([&] { wait(agents); }).contains("the user needed this connection"));
    EXPECT_EQ(wait(programs), 7);
}

}
