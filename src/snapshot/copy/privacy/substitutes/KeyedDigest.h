#pragma once

#include "model/result/DatabaseValue.h"

#include <memory>

struct evp_mac_ctx_st;

/// HMAC-SHA-256 under one key, as 64 hexadecimal digits. It runs for every cell that is replaced, and OpenSSL's is
/// several times as fast as Qt's. For one thread at a time.
class KeyedDigest {
public:
    explicit KeyedDigest(const QByteArray &key);

    QString ofMessage(QByteArrayView message) const;
    /// Digests of one value under different labels have nothing to do with each other.
    QString operator()(const DatabaseValue &value, QByteArrayView label) const;

private:
    std::shared_ptr<evp_mac_ctx_st> m_context;
};

/// The number that `count` digits of a digest spell; at most 15.
inline qint64 digestNumber(QStringView digest, qsizetype start, qsizetype count)
{
    return digest.sliced(start, count).toLongLong(nullptr, 16);
}
