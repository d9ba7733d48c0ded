#pragma once

#include "grid/GridStrip.h"
#include "grid/WorkProgress.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/LatestRequest.h"
#include "platform/waiting/SerialQueue.h"

#include <QTimer>

class QProgressBar;

/// Runs one job at a time on a worker. When the job takes a while, this line appears with its progress and "Stop".
class BackgroundWork final : public GridStrip {
    Q_OBJECT
public:
    BackgroundWork(const QString &title, QWidget *parent);

    /// What `job(WorkProgress &)` returns or throws; nothing when it was stopped, which a newer job does too.
    /// Throws OwnerGone when this line was deleted meanwhile.
    template <typename Job> auto run(Job job) -> QCoro::Task<std::optional<std::invoke_result_t<Job, WorkProgress &>>>
    {
        const auto progress = begin();
        auto answer = runInBackground([job = std::move(job), progress] { return job(*progress); });
        try {
            auto result = co_await awaitFor(this, std::move(answer));
            if (end(*progress))
                co_return std::move(result);
        } catch (const std::exception &) {
            if (end(*progress))
                throw;
        }
        co_return std::nullopt;
    }

    void stop();

signals:
    void stoppedByUser();

private:
    std::shared_ptr<WorkProgress> begin();
    /// False for a job whose outcome no longer counts.
    bool end(const WorkProgress &progress);
    void showProgress();

    QProgressBar *m_bar;
    QTimer m_ticks;
    LatestRequest m_request;
    std::shared_ptr<WorkProgress> m_progress;
};
