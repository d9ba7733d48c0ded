#pragma once

#include <QString>
#include <atomic>
#include <mutex>
#include <optional>

/// What the connections of one engine have learnt about their server, which saves the later ones from finding out.
class KnownMySQLServer {
public:
    struct Certificate {
        /// Of the server that has shown it.
        QString address;
        QByteArray fingerprint;
    };

    /// The one that was found good last.
    std::optional<Certificate> certificate() const
    {
        const std::lock_guard lock(m_mutex);
        return m_certificate;
    }

    void trust(const Certificate &certificate)
    {
        const std::lock_guard lock(m_mutex);
        m_certificate = certificate;
    }

    /// Some proxies cut off a client that sends a statement before it has the answer to the last.
    std::atomic<bool> takesStatementsAhead = true;

private:
    mutable std::mutex m_mutex;
    std::optional<Certificate> m_certificate;
};
