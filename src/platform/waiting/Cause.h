#pragma once

#include <memory>

/// The key or click that has begun what is running now, like a connect. A coroutine takes it along through every
/// `co_await`, so that what opens late can tell whether the user is still waiting for it. For the main thread.
class Cause {
public:
    static Cause current();
    /// What runs has waited since its cause.
    static bool isLate();
    /// To be called for each key and click.
    static void noteInput();

    /// Nothing was typed or clicked since.
    bool isLatest() const;
    /// The user has answered a question about what was begun, and waits again.
    void renew() const;

    /// While it lives, what runs has the cause of what has waited.
    class Resumption {
    public:
        explicit Resumption(const Cause &cause);
        ~Resumption();
        Resumption(const Resumption &) = delete;
        Resumption &operator=(const Resumption &) = delete;

    private:
        const Cause *m_outer;
    };

private:
    explicit Cause(std::shared_ptr<int> input) : m_input(std::move(input)) { }

    /// The number of the key or click; shared by all that it has begun.
    std::shared_ptr<int> m_input;
};
