#pragma once

#include "model/engine/RequestOwner.h"

#include <array>
#include <mutex>

/// The sessions in which agents work beside the user, and the one that watches them. Each is an engine of the same kind
/// with a line and a queue of its own, made when it is first needed, so the user's statements wait for none of them. For
/// any thread.
template <typename Engine> class SessionsBeside {
public:
    enum class Use { reading, writing, watching };

    std::shared_ptr<Engine> session(Use use, const std::function<std::shared_ptr<Engine>()> &make)
    {
        const std::lock_guard lock(m_mutex);
        auto &engine = m_engines[size_t(use)];
        if (!engine)
            engine = make();
        return engine;
    }

    /// Comes before whatever opens a transaction of the user: agents write nothing meanwhile. Returns when they have ended.
    void endWriting() const
    {
        const auto writer = existing(Use::writing);
        if (!writer)
            return;
        const QFuture<void> end = requestFor(RequestOwner::userInTurn,
                                             [&] { return writer->m_queue.run({}, [](const std::stop_token &) { }); });
        QFuture<void>(end).waitForFinished();
    }

    void close()
    {
        const std::lock_guard lock(m_mutex);
        for (auto &engine : m_engines) {
            if (engine)
                std::exchange(engine, nullptr)->disconnect();
        }
    }

private:
    std::shared_ptr<Engine> existing(Use use) const
    {
        const std::lock_guard lock(m_mutex);
        return m_engines[size_t(use)];
    }

    mutable std::mutex m_mutex;
    std::array<std::shared_ptr<Engine>, 3> m_engines;
};
