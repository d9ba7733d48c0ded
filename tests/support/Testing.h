#pragma once

// What nearly every test needs: waiting, pictures, and readable failures.

#include "model/result/DatabaseValue.h"
#include "platform/waiting/Await.h"
#include "platform/Error.h"
#include "support/TestRun.h"

#include <QTest>
#include <QWidget>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

/// Runs the event loop until the condition holds; false when it still does not after the limit. The limit is there
/// to end a test that fails, so it is generous: the machine may be busy.
[[nodiscard]] bool eventually(const std::function<bool()> &condition, int limitMilliseconds = 60'000);

/// Runs the event loop until the answer is there; rethrows the failure.
template <typename T> T wait(QFuture<T> future)
{
    if (!eventually([&future] { return future.isFinished(); }, 180'000))
        throw std::runtime_error("The answer that the test waits for did not come");
    future.waitForFinished();
    if constexpr (std::is_copy_constructible_v<T>)
        return future.result();
    else if constexpr (!std::is_void_v<T>)
        return future.takeResult();
}

template <typename T> QCoro::Task<> fulfil(QPromise<T> promise, QCoro::Task<T> task)
{
    promise.start();
    try {
        if constexpr (std::is_void_v<T>)
            co_await task;
        else
            promise.addResult(co_await std::move(task));
    } catch (...) {
        promise.setException(std::current_exception());
    }
    promise.finish();
}

template <typename T> T wait(QCoro::Task<T> task)
{
    QPromise<T> promise;
    QFuture<T> future = promise.future();
    fulfil(std::move(promise), std::move(task));
    return wait(std::move(future));
}

/// The message of what the action throws; empty when it does not.
QString failureOf(const std::function<void()> &action);

/// Saves the widget, with the sheets and popovers that lie over it, as pictures/NAME.png in the build folder.
void savePicture(QWidget *widget, const QString &name);
/// NAME-dark.png and NAME-light.png.
void savePictures(QWidget *widget, const QString &name);

QT_BEGIN_NAMESPACE
void PrintTo(const QString &text, std::ostream *stream);
void PrintTo(const QByteArray &bytes, std::ostream *stream);
void PrintTo(const QUuid &id, std::ostream *stream);
std::ostream &operator<<(std::ostream &stream, const QString &text);
QT_END_NAMESPACE
void PrintTo(const DatabaseValue &value, std::ostream *stream);
