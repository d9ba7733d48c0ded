#include "platform/waiting/Await.h"

#include "platform/Error.h"
#include "platform/Log.h"
#include "platform/waiting/Cause.h"

#include <QFutureWatcher>

void FutureEnd::await_suspend(std::coroutine_handle<> waiting) const
{
    auto *watcher = new QFutureWatcher<void>;
    QObject::connect(watcher, &QFutureWatcherBase::finished, [watcher, waiting, cause = Cause::current()] {
        watcher->deleteLater();
        const Cause::Resumption resumption(cause);
        waiting.resume();
    });
    watcher->setFuture(future);
}

static QCoro::Task<> watch(QCoro::Task<> task)
{
    try {
        co_await task;
    } catch (const OwnerGone &) {
    } catch (const std::exception &error) {
        if (!isCancellation(error))
            logError("Task", "Uncaught failure: " + errorMessage(error));
    } catch (...) {
        logError("Task", "Uncaught failure of an unknown kind");
    }
}

void launch(QCoro::Task<> task) { watch(std::move(task)); }
