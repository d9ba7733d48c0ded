#include "platform/waiting/Stopping.h"

#include "platform/Error.h"

#include <QFutureWatcher>
#include <QTimer>

using namespace std::chrono_literals;

void throwIfStopped(const std::stop_token &stop)
{
    if (stop.stop_requested())
        throw UserCancelled();
}

QFuture<void> pauseOf(std::chrono::milliseconds time)
{
    const auto end = std::make_shared<QPromise<void>>();
    end->start();
    QTimer::singleShot(time, [end] { end->finish(); });
    return end->future();
}

QCoro::Task<> waitAtMost(QFuture<void> work, std::optional<std::chrono::seconds> limit, std::stop_token stop)
{
    QPromise<void> over;
    over.start();
    const auto end = [&over] { over.finish(); };
    QFutureWatcher<void> watcher;
    QObject::connect(&watcher, &QFutureWatcherBase::finished, &watcher, end);
    watcher.setFuture(work);
    if (limit)
        QTimer::singleShot(std::min<std::chrono::seconds>(*limit, 24h), Qt::PreciseTimer, &watcher, end);
    const std::stop_callback onStop(stop, end);
    co_await asTask(over.future());
    throwIfStopped(stop);
}
