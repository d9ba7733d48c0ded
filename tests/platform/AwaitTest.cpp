#include "platform/waiting/Cause.h"
#include "platform/waiting/LatestRequest.h"
#include "platform/waiting/SerialQueue.h"
#include "platform/waiting/Stopping.h"
#include "support/Testing.h"

#include <latch>

namespace {

class View : public QObject {
public:
    explicit View(QStringList &seen) : m_seen(seen) { }

    QCoro::Task<> show(QFuture<QString> answer)
    {
        try {
            m_shown = co_await awaitFor(this, answer);
        } catch (const Error &error) {
            m_shown = error.message();
        }
        m_seen << m_shown;
    }

private:
    QStringList &m_seen;
    QString m_shown;
};

TEST(AwaitFor, GivesAnswersAndFailuresInTheOrderOfTheQueue)
{
    SerialQueue queue("test");
    QStringList seen;
    View view(seen);
    std::latch asked(1);
    queue.run([&asked] { asked.wait(); });
    launch(view.show(queue.run([] { return QString("first"); })));
    launch(view.show(queue.run([]() -> QString { throw Error("the server said no"); })));
    asked.count_down();
    ASSERT_TRUE(eventually([&seen] { return seen.size() == 2; }));
    EXPECT_EQ(seen, (QStringList { "first", "the server said no" }));
}

TEST(AwaitFor, LetsNoAnswerThatIsReadyOvertakeAnEarlierOne)
{
    SerialQueue queue("test");
    QStringList seen;
    View view(seen);
    std::latch asked(1);
    queue.run([&asked] { asked.wait(); });
    launch(view.show(queue.run([] { return QString("older"); })));
    asked.count_down();
    auto newer = queue.run([] { return QString("newer"); });
    newer.waitForFinished();
    launch(view.show(newer));
    ASSERT_TRUE(eventually([&seen] { return seen.size() == 2; }));
    EXPECT_EQ(seen, (QStringList { "older", "newer" }));
}

TEST(AwaitFor, EndsQuietlyWhenTheOwnerIsGone)
{
    for (const bool fails : { false, true }) {
        SerialQueue queue("test");
        QStringList seen;
        std::latch deleted(1);
        auto view = std::make_unique<View>(seen);
        auto task = view->show(queue.run([&deleted, fails] {
            deleted.wait();
            return fails ? throw Error("too late") : QString("too late");
        }));
        view.reset();
        deleted.count_down();
        EXPECT_THROW(wait(std::move(task)), OwnerGone);
        EXPECT_EQ(seen, QStringList());
    }
}

TEST(AwaitFor, KnowsAlsoAfterAPauseWhetherTheUserHasTurnedElsewhere)
{
    const auto isAwaited = []() -> QCoro::Task<bool> {
        co_await asTask(pauseOf(std::chrono::milliseconds(1)));
        co_return Cause::current().isLatest();
    };
    EXPECT_TRUE(wait(isAwaited()));
    auto leftAlone = isAwaited();
    Cause::noteInput();
    EXPECT_FALSE(wait(std::move(leftAlone)));
}

TEST(AwaitFor, HandsOverWhatCanOnlyBeMoved)
{
    const QObject owner;
    auto answer = runInBackground([number = std::make_unique<int>(7)]() mutable { return std::move(number); });
    EXPECT_EQ(*wait(awaitFor(&owner, answer)), 7);
}

TEST(SerialQueue, MayBeDroppedByItsOwnJob)
{
    std::latch released(1);
    auto queue = std::make_shared<SerialQueue>("test");
    const std::weak_ptr watched = queue;
    queue->run([queue, &released] { released.wait(); });
    const auto later = queue->run([] { return 1; });
    queue.reset();
    released.count_down();
    EXPECT_EQ(wait(later), 1);
    EXPECT_TRUE(watched.expired());
}

TEST(LatestRequest, StopsTheOlderRequest)
{
    auto request = std::make_unique<LatestRequest>();
    const auto older = request->begin();
    const auto newer = request->begin();
    EXPECT_TRUE(older.stop_requested());
    EXPECT_FALSE(newer.stop_requested());
    request.reset();
    EXPECT_TRUE(newer.stop_requested());
}

}
