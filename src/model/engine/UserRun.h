#pragma once

#include "model/engine/DatabaseEngine.h"
#include "model/engine/RunReport.h"
#include "platform/waiting/LatestRequest.h"
#include "platform/waiting/StillSo.h"

#include <QCoroTask>
#include <QElapsedTimer>

/// A place where the user runs one thing at a time: a tab, a notebook's cell, the edits of a table. Whatever they start
/// goes through `run`, from the key to its outcome, so that its rules are the same everywhere:
///
///     const auto report = co_await awaitFor(
///         this, m_run.run(m_engine, { sql, UserRun::Question { ask, isTextSame } },
///                         [=](SQLDatabaseEngine &engine, std::stop_token stop) { return engine.execute(sql, stop); }));
///
/// The place shows the report, and until then the phase; it judges nothing itself.
class UserRun final : public QObject {
    Q_OBJECT
public:
    enum class Phase {
        idle,
        /// For what else runs on the session.
        waiting,
        running,
        /// Until the outcome is known.
        stopping,
        /// The same, and the server says that it works on it.
        undoing,
    };

    /// Asked before it begins. No refuses it.
    struct Question {
        std::function<QCoro::Task<bool>(StillSo)> ask;
        /// The user still sees what they have pressed: they may type on before they answer.
        StillSo isTextSame;
    };
    struct Request {
        /// As the user sees it. A second press is known by it, and so is a change of the schema. None for what cannot be
        /// done twice.
        QString text;
        std::optional<Question> question {};
        /// It changes nothing, so that a lost answer leaves nothing open.
        bool isReading = false;
    };

    static constexpr auto waitingText = "Waiting for another query on this connection…";
    static constexpr auto refusalWhileRunning = "Nothing was run: what you started before has not ended yet.";

    using QObject::QObject;
    ~UserRun() override { m_stop.request_stop(); }

    Phase phase() const { return m_phase; }
    /// From its begin until its outcome is known.
    bool isRunning() const { return m_phase != Phase::idle; }
    /// Why it takes its time. Empty while the server works on it.
    QString delay() const;
    /// On the server.
    void stop();

    /// `start(engine, stop)` makes the request and gives its future. It is called once nothing stands in the way any more,
    /// and may throw.
    template <typename Engine, typename Start> auto run(std::shared_ptr<Engine> engine, Request request, Start start)
    {
        return runAndAnswer(engine, std::move(request),
                            std::function([start = std::move(start), engine](std::stop_token stop) {
                                return start(*engine, std::move(stop));
                            }));
    }

signals:
    void phaseChanged();

private:
    template <typename Answer>
    QCoro::Task<RunReport<Answer>> runAndAnswer(std::shared_ptr<DatabaseEngine> engine, Request request,
                                                std::function<QFuture<Answer>(std::stop_token)> start)
    {
        QFuture<Answer> answer;
        const auto begin = [&](std::stop_token stop) { return QFuture<void>(answer = start(std::move(stop))); };
        const RunReport<> report = co_await follow(engine, std::move(request), begin);
        if constexpr (std::is_void_v<Answer>)
            co_return report;
        else
            co_return RunReport<Answer> { report,
                                          report.end == RunEnd::done ? std::optional(answer.result()) : std::nullopt };
    }
    QCoro::Task<RunReport<>> follow(std::shared_ptr<DatabaseEngine> engine, Request request,
                                    std::function<QFuture<void>(std::stop_token)> start);
    bool isSecondPress(const DatabaseEngine &engine, const Request &request) const;
    QCoro::Task<> awaitEnd(std::shared_ptr<DatabaseEngine> engine, QFuture<void> work, std::stop_token stop);
    void setPhase(Phase phase);
    /// What was said of a run that may have been saved stays in sight while later ones only find the line dead.
    RunReport<> withOpenOutcome(RunReport<> report, const QString &text);

    Phase m_phase = Phase::idle;
    std::stop_source m_stop { std::nostopstate };
    LatestRequest m_asking;
    /// Of the last press that ran something: one that only led to a question may be repeated at once.
    QString m_ranText;
    QElapsedTimer m_sinceRun;
    /// Since the user was told what a new session lacks. A second press comes before they have read it.
    QElapsedTimer m_sinceLoss;
    QString m_openOutcome;
};
