#pragma once

#include <QCoroTask>
#include <QString>
#include <functional>
#include <stop_token>

/// Gets the whole answer so far, never a piece, on the main thread.
using SnapshotHandler = std::function<void(const QString &)>;

class AIProvider {
public:
    virtual ~AIProvider() = default;

    /// Gives the whole answer. A stop ends the request or the program, and throws an error that is a cancellation.
    /// The caller keeps the provider until then.
    virtual QCoro::Task<QString> streamCompletion(QString prompt, QString systemPrompt, SnapshotHandler onSnapshot,
                                                  std::stop_token stop) const
        = 0;
};
