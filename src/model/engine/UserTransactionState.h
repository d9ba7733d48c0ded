#pragma once

#include <QScopeGuard>
#include <atomic>

/// Of the engines on which a transaction of the user can stay open from one script to the next. It answers without waiting for a
/// statement that runs, or for a server that has gone.
class UserTransactionState {
public:
    bool hasOpenTransaction() const { return m_isOpen; }

protected:
    ~UserTransactionState() = default;

    /// To be held while a script runs: `isOpen` is asked however it ends, and given the answer from before. That holds
    /// for a connection that was lost, which no longer tells of the transaction that went with it.
    [[nodiscard]] auto noteTransactionAfterwards(auto isOpen)
    {
        return qScopeGuard([this, isOpen] { m_isOpen = isOpen(m_isOpen); });
    }

private:
    std::atomic<bool> m_isOpen = false;
};
