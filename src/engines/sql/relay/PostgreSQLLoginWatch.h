#pragma once

#include "engines/sql/relay/LoginWatch.h"

class PostgreSQLLoginWatch final : public LoginWatch {
public:
    void hear(const QByteArray &fromClient) override;
    qsizetype allow(const QByteArray &fromServer) override;
    QByteArray refusal(const QString &reason) const override;

private:
    /// The answer to that is a single byte.
    bool m_isAskingForEncryption = false;
};
