/*
 * Checks what UserRun tells the user about a statement: how it ended, with which message and which
 * answer. The fixture sends a job through place.run into the engine's queue, and place.stop
 * reaches the job through its stop token. The jobs play the server: they return, throw a
 * DatabaseError, spin until stopped or block on a latch. Place and engine carry state from one run
 * to the next, such as a reported loss, an open outcome or the last press, so the order of runs
 * within a test matters. The double click interval decides what counts as a second press.
 */
#include "model/IdleEngine.h"
#include "model/engine/SessionWork.h"
#include "model/engine/UserRun.h"
#include "platform/waiting/Await.h"
#include "support/Testing.h"

#include <QApplication>
#include <latch>

namespace {

/// The statement of another client that ends when the server is told to, whatever it then answers.
int endless(const std::stop_token &stop, const std::optional<DatabaseError> &answer = {})
{
    while (!stop.stop_requested())
        std::this_thread::yield();
    // Without an error it returns 7 although it was stopped, like a statement that finished before
    // the stop took effect.
    return answer ? throw *answer : 7;
}

class UserRuns : public testing::Test {
protected:
    // The interval belongs to the whole application. It is read when the fixture is built and put
    // back here, so a test may set it without affecting the next one.
    ~UserRuns() override { QApplication::setDoubleClickInterval(m_doubleClickInterval); }

    QCoro::Task<RunReport<int>> run(std::function<int(std::stop_token)> job, UserRun::Request request = {})
    {
        // The job is copied into both lambdas because the task can outlive this call. The flag is
        // cleared before queueing; left set by an earlier run, it would let stopOnceBegun stop
        // this one before its job has started.
        return place.run(engine, std::move(request), [this, job](IdleEngine &engine, std::stop_token stop) {
            m_hasBegun = false;
            return engine.queue.run(std::move(stop), [this, job](std::stop_token stop) {
                m_hasBegun = true;
                return job(stop);
            });
        });
    }

    /// On the server. Before that, a stop would drop the request.
    void stopOnceBegun()
    {
        ASSERT_TRUE(eventually([this] { return m_hasBegun.load(); }));
        place.stop();
    }

    const std::shared_ptr<IdleEngine> engine = std::make_shared<IdleEngine>();
    UserRun place;

private:
    // Atomic because the job sets it on the queue's thread while the test's thread polls it.
    std::atomic<bool> m_hasBegun = false;
    const int m_doubleClickInterval = QApplication::doubleClickInterval();
};

TEST_F(UserRuns, EndInOneOfFiveWords)
{
    const auto lost = DatabaseError::connectionLost("gone");
    // Job, whether it is stopped, then the expected end and message. After a stop, the server's
    // reply decides: a result still counts as done, a failed query as stopped, and a lost
    // connection leaves open whether the statement took effect.
    const std::tuple<std::function<int(std::stop_token)>, bool, RunEnd, QString> cases[] {
        { [](auto) { return 7; }, false, RunEnd::done, "" },
        { [=](auto) -> int { throw lost; }, false, RunEnd::failed, lost.message() },
        { [](auto) -> int { throw DatabaseError::outcomeUnknown(); }, false, RunEnd::unknown,
          DatabaseError::outcomeUnknown().message() },
        { [](auto stop) { return endless(stop); }, true, RunEnd::done, "" },
        { [](auto stop) { return endless(stop, DatabaseError::queryFailed("canceled")); }, true, RunEnd::stopped,
          DatabaseError::queryCancelled().message() },
        { [=](auto stop) { return endless(stop, lost); }, true, RunEnd::unknown,
          DatabaseError::cancelUnconfirmed(true).message() },
    };
    // The rows follow each other at once with the same empty request; with a longer interval, the
    // later ones would be taken for second presses.
    QApplication::setDoubleClickInterval(0);
    for (const auto &[job, stops, end, message] : cases) {
        auto running = run(job);
        // The run counts as running as soon as it is called, before anyone waits for the task.
        EXPECT_TRUE(place.isRunning());
        EXPECT_TRUE(engine->work().isRunning());
        if (stops)
            stopOnceBegun();
        const auto report = wait(std::move(running));
        EXPECT_EQ(report.end, end) << message;
        EXPECT_EQ(report.message, message);
        EXPECT_EQ(report.answer.value_or(0), end == RunEnd::done ? 7 : 0);
        EXPECT_FALSE(place.isRunning());
        EXPECT_TRUE(engine->work().usersRequests().isEmpty());
    }
}

TEST_F(UserRuns, ASecondPressDoesNotPassOverWhatANewSessionLacks)
{
    const auto seven = [](auto) { return 7; };
    // Each text would act in a session that lacks something, even the transaction, which is
    // complete in itself. So the first press only reports the loss.
    for (const QString text : { "DELETE FROM people", "SELECT * FROM people", "BEGIN; DELETE FROM people; COMMIT" }) {
        QApplication::setDoubleClickInterval(0);
        engine->work().setLoss("It lacks the temporary tables of the one before.");
        EXPECT_THAT(wait(run(seven, { text })).message.toStdString(), testing::HasSubstr("temporary tables"));
        // Within the interval, the next press is dropped without a word: it must not pass for
        // consent to a message that the user can hardly have read. Once the interval is 0 again, a
        // further press runs the text.
        QApplication::setDoubleClickInterval(60'000);
        const auto second = wait(run(seven, { text }));
        EXPECT_FALSE(second.answer);
        EXPECT_EQ(second.message, "");
        QApplication::setDoubleClickInterval(0);
        EXPECT_EQ(wait(run(seven, { text })).answer, 7);
    }
}

TEST_F(UserRuns, WhatPreparesTheNextRunTellsWhatANewSessionLacksAndIsNotRefused)
{
    const auto failing = [](auto) -> int { throw DatabaseError::queryFailed("no"); };
    const QString loss = "It lacks the temporary tables of the one before.";
    const QString note = "This ran in a new session. " + loss;
    // These texts leave something behind for the next run, an open transaction or a setting. They
    // run at once, and the note about the new session comes with the answer.
    for (const QString text : { "BEGIN", "BEGIN; DELETE FROM people", "SET search_path = shop; SELECT 1" }) {
        engine->work().setLoss(loss);
        const auto report = wait(run([](auto) { return 7; }, { text }));
        EXPECT_EQ(report.answer, 7) << text;
        EXPECT_EQ(report.message, note);
        // The note has already told of the loss, so even a DELETE now runs at the first press.
        EXPECT_EQ(wait(run([](auto) { return 8; }, { "DELETE FROM people" })).answer, 8);
        engine->work().setLoss(loss);
        // A failure doesn't swallow the note: it follows the error after a blank line.
        EXPECT_THAT(wait(run(failing, { text + " --" })).message.toStdString(),
                    testing::EndsWith("\n\n" + note.toStdString()));
    }
}

TEST_F(UserRuns, OfWhatOnlyReadsALostAnswerLeavesNothingOpen)
{
    // The same error would end a run that may write as unknown. A statement that only reads
    // changes nothing, so here it simply counts as stopped.
    const auto unconfirmed = [](auto) -> int { throw DatabaseError::cancelUnconfirmed(true); };
    const auto report = wait(run(unconfirmed, { .text = "SELECT 1", .isReading = true }));
    EXPECT_EQ(report.end, RunEnd::stopped);
    EXPECT_EQ(report.message, DatabaseError::queryCancelled().message());
}

TEST_F(UserRuns, WhatMayHaveBeenSavedStaysInSightUntilTheLineIsBack)
{
    const auto throwing = [](const DatabaseError &error) { return [error](auto) -> int { throw error; }; };
    const QString unknown = DatabaseError::outcomeUnknown().message();
    const auto lost = DatabaseError::connectionLost("gone");
    // Leaves an open outcome behind, which the failures below have to repeat.
    EXPECT_EQ(wait(run(throwing(DatabaseError::outcomeUnknown()), { "INSERT 1" })).message, unknown);
    for (const QString text : { "SELECT 42", "INSERT 1" }) {
        const auto report = wait(run(throwing(lost), { text }));
        EXPECT_EQ(report.end, RunEnd::failed);
        // The earlier statement is quoted with its message below the new error, even when the new
        // text is the same INSERT.
        EXPECT_EQ(report.message, lost.message() + "\n\nWhat ran before:\n“INSERT 1”: " + unknown);
        // False although the connection was lost, as long as the message also has an open outcome
        // to tell.
        EXPECT_FALSE(report.isConnectionLost);
    }
    // A run that succeeds shows that the line is back. From then on a lost connection is reported
    // alone and marked as such.
    EXPECT_EQ(wait(run([](auto) { return 7; }, { "SELECT 7" })).message, "");
    const auto later = wait(run(throwing(lost), { "SELECT 8" }));
    EXPECT_EQ(later.message, lost.message());
    EXPECT_TRUE(later.isConnectionLost);
}

TEST_F(UserRuns, AServerThatNeverAnswersAStopLeavesTheOutcomeOpenAndTheNextRunWaits)
{
    std::latch end(1);
    // Ignores its stop token and blocks until the latch opens, so the stop is never answered.
    auto running = run([&end](auto) { return end.wait(), 7; });
    stopOnceBegun();
    EXPECT_EQ(place.delay(), "Stopping…");
    // The report arrives while the job is still blocked: the run gives up waiting for the server
    // and calls the outcome unknown. The engine then no longer counts as running.
    const auto report = wait(std::move(running));
    EXPECT_EQ(report.end, RunEnd::unknown);
    EXPECT_EQ(report.message, DatabaseError::cancelUnconfirmed(false).message());
    EXPECT_FALSE(engine->work().isRunning());

    auto next = run([](auto) { return 8; }, { "next" });
    // The blocked job still holds the queue, so the new run can't start yet.
    EXPECT_EQ(place.phase(), UserRun::Phase::waiting);
    // Has to come before the wait below, which would otherwise never end. The job refers to the
    // latch, so it must also be through before the test leaves this scope.
    end.count_down();
    EXPECT_EQ(wait(std::move(next)).answer, 8);
}

TEST_F(UserRuns, WaitForThePageOfATableToo)
{
    std::latch end(1);
    const auto loadPage = [&] { return engine->queue.run({}, [&end](auto) { end.wait(); }); };
    // The page goes through the engine's work and not through place, so it holds up the user's run
    // without counting as one itself.
    const auto page = engine->work().requestForUser(loadPage);
    EXPECT_FALSE(engine->work().isRunning()) << "nobody need be asked before it is ended";
    auto waiting = run([](auto) { return 8; });
    EXPECT_EQ(place.delay(), "Waiting for another query on this connection…");
    end.count_down();
    EXPECT_EQ(wait(std::move(waiting)).answer, 8);
}

TEST_F(UserRuns, ASecondPressBelongsToTheFirstAndALaterOneIsRefusedWhileThatRuns)
{
    constexpr int doubleClickTime = 60;
    QApplication::setDoubleClickInterval(60'000);
    EXPECT_EQ(wait(run([](auto) { return 1; }, { "INSERT" })).answer, 1);
    // The same text within the interval is the second half of a double click: it is refused, and
    // without a message, as the user meant only one run.
    const auto second = wait(run([](auto) { return 2; }, { "INSERT" }));
    EXPECT_EQ(second.end, RunEnd::refused);
    EXPECT_EQ(second.message, "");
    QApplication::setDoubleClickInterval(doubleClickTime);
    // Keeps pressing until a press gets through. That works only if a refused press doesn't start
    // the interval anew; otherwise this quick series would hold itself back for good.
    EXPECT_TRUE(eventually([this] { return wait(run([](auto) { return 3; }, { "INSERT" })).answer == 3; }))
        << "however quickly the presses follow each other";
    // Lets the interval pass since the run that answered 3, so the next INSERT is a press of its
    // own.
    QTest::qWait(doubleClickTime + 1);
    auto later = run([](auto stop) { return endless(stop); }, { "INSERT" });
    // A different text can't be the second half of a double click, so this refusal is explained to
    // the user.
    EXPECT_TRUE(wait(run([](auto) { return 4; }, { "UPDATE" })).message.startsWith("Nothing was run"));
    stopOnceBegun();
    EXPECT_EQ(wait(std::move(later)).answer, 7);
}

TEST_F(UserRuns, WhatOnlyReadsRunsAsOftenAsItIsPressedButOnceAtATime)
{
    QApplication::setDoubleClickInterval(60'000);
    const UserRun::Request reading { "SELECT count(*) FROM t" };
    // Despite the interval of a minute, the same reading text runs twice in a row.
    for (const int answer : { 1, 2 })
        EXPECT_EQ(wait(run([answer](auto) { return answer; }, reading)).answer, answer);
    auto running = run([](auto stop) { return endless(stop); }, reading);
    // While the first is still running, a further press is dropped silently.
    const auto meanwhile = wait(run([](auto) { return 3; }, reading));
    EXPECT_EQ(meanwhile.end, RunEnd::refused);
    EXPECT_EQ(meanwhile.message, "");
    stopOnceBegun();
    EXPECT_EQ(wait(std::move(running)).answer, 7);

    std::latch end(1);
    auto stopping = run([&end](auto) { return end.wait(), 7; }, reading);
    stopOnceBegun();
    // After a stop the same press is no accident, so this time the refusal comes with a message.
    EXPECT_TRUE(wait(run([](auto) { return 8; }, reading)).message.startsWith("Nothing was run"));
    // Opened while the run is still waiting for an answer to its stop, so the 7 arrives and
    // counts.
    end.count_down();
    EXPECT_EQ(wait(std::move(stopping)).answer, 7);
}

TEST_F(UserRuns, APressThatOnlyLedToAQuestionMayBeRepeatedAtOnce)
{
    QApplication::setDoubleClickInterval(60'000);
    // The order matters: the refused question comes first, and the same text must then run at once
    // although the interval is a minute. A press that ran nothing doesn't count as the first of
    // two.
    for (const bool answer : { false, true }) {
        const auto ask = [answer](StillSo) { return asTask(QtFuture::makeReadyFuture(answer)); };
        const auto report = wait(run([](auto) { return 7; }, { "DELETE", UserRun::Question { ask, alwaysSo } }));
        EXPECT_EQ(report.end, answer ? RunEnd::done : RunEnd::refused);
    }
}

TEST_F(UserRuns, AQuestionHoldsForTheTextAndTheSessionThatWereThere)
{
    QApplication::setDoubleClickInterval(0);
    const struct {
        bool answer;
        QString textAtAnswer;
        bool isOver;
        QString message;
    } cases[] {
        { false, "DELETE", false, "" },
        { true, "DELETE … WHERE", false, "Nothing was run: the text changed while you were asked." },
        { true, "DELETE", true, "Nothing was run: the connection changed while you were asked." },
    };
    for (const auto &[answer, textAtAnswer, isOver, message] : cases) {
        QString text = "DELETE";
        const auto ask = [&](StillSo isStillSo) -> QCoro::Task<bool> {
            EXPECT_TRUE(isStillSo());
            text = textAtAnswer;
            if (isOver)
                engine->work().setOver();
            // The question itself compares only the text, yet the check also fails once the
            // session is over, so the run adds that condition. A plain no changes neither and
            // therefore needs no message.
            EXPECT_EQ(isStillSo(), message.isEmpty());
            return asTask(QtFuture::makeReadyFuture(answer));
        };
        const UserRun::Question question { ask, whileSame([&] { return text; }) };
        const auto report = wait(run([](auto) { return 7; }, { "DELETE", question }));
        EXPECT_EQ(report.end, RunEnd::refused);
        EXPECT_EQ(report.message, message);
    }
}

}
