#pragma once

#include <functional>
#include <stop_token>

/// Whether what a question says is still so. The user may answer long after it was asked, and works on meanwhile: once it
/// is no longer so, the question goes by itself, as refused. Nobody can ask without saying what the answer is about.
class StillSo {
public:
    StillSo(std::predicate auto test) : m_test(std::move(test)) { }
    /// Until another request has taken the place of this one.
    StillSo(std::stop_token stop) : m_test([stop] { return !stop.stop_requested(); }) { }

    bool operator()() const { return m_test(); }

private:
    std::function<bool()> m_test;
};

/// For as long as `state()` gives what it gives now.
StillSo whileSame(std::invocable auto state)
{
    return [state, before = state()] { return state() == before; };
}

/// For a question that names all that its answer acts on, so that nothing which happens meanwhile makes it wrong.
inline bool alwaysSo() { return true; }
