#pragma once

#include "engines/sql/relay/LoginWatch.h"

/// The clients go on in plain text where a server offers no TLS, whatever they were told, and MariaDB's then sends the
/// password in whichever form it is asked for.
class MySQLLoginWatch final : public LoginWatch {
public:
    explicit MySQLLoginWatch(bool needsTLS) : m_needsTLS(needsTLS) { }

    void hear(const QByteArray &fromClient) override;
    qsizetype allow(const QByteArray &fromServer) override;
    QByteArray refusal(const QString &reason) const override;

private:
    const bool m_needsTLS;
    /// With which the client begins.
    std::optional<QByteArray> m_greetedMethod;
    /// Of the next packet in the exchange.
    char m_place = 0;
};
