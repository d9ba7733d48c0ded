/*
 * Computes keyed hashes through OpenSSL's EVP_MAC. The constructor prepares one context with hash
 * and key, and each digest restarts that context instead of building another. Copies share it
 * through the shared pointer, so they must not run at the same time either.
 */
#include "snapshot/copy/privacy/substitutes/KeyedDigest.h"

#include "platform/Error.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>

namespace {

void require(bool succeeded)
{
    if (!succeeded)
        throw Error("Substitute values cannot be computed: HMAC-SHA-256 is not available.");
}

const uchar *unsignedBytes(QByteArrayView bytes) { return reinterpret_cast<const uchar *>(bytes.data()); }

QByteArray canonicalDigestBytes(const DatabaseValue &value)
{
    // These spellings are what gets hashed, so changing one changes the substitutes of such
    // values.
    switch (value.kind()) {
    case DatabaseValue::Kind::boolean: return value.asBoolean() ? "t" : "f";
    case DatabaseValue::Kind::data: return "\\x" + value.asData().toHex();
    default: return value.description().toUtf8();
    }
}

}

KeyedDigest::KeyedDigest(const QByteArray &key)
{
    const std::unique_ptr<EVP_MAC, decltype(&EVP_MAC_free)> hmac(EVP_MAC_fetch(nullptr, "HMAC", nullptr), EVP_MAC_free);
    require(hmac != nullptr);
    m_context.reset(EVP_MAC_CTX_new(hmac.get()), EVP_MAC_CTX_free);
    // An array and not a literal, since OpenSSL takes a pointer to non-const characters; the
    // length 0 below makes it measure the string.
    char hash[] = "SHA256";
    const OSSL_PARAM parameters[] { OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, hash, 0),
                                    OSSL_PARAM_construct_end() };
    require(m_context && EVP_MAC_init(m_context.get(), unsignedBytes(key), size_t(key.size()), parameters));
}

QString KeyedDigest::ofMessage(QByteArrayView message) const
{
    std::array<uchar, 32> code;
    size_t size = 0;
    // Without a key, EVP_MAC_init starts anew with the one it has.
    require(EVP_MAC_init(m_context.get(), nullptr, 0, nullptr)
            && EVP_MAC_update(m_context.get(), unsignedBytes(message), size_t(message.size()))
            && EVP_MAC_final(m_context.get(), code.data(), &size, code.size()));
    return QString::fromLatin1(
        QByteArray::fromRawData(reinterpret_cast<const char *>(code.data()), code.size()).toHex());
}

QString KeyedDigest::operator()(const DatabaseValue &value, QByteArrayView label) const
{
    const QByteArray bytes = canonicalDigestBytes(value);
    QByteArray message;
    message.reserve(label.size() + 1 + bytes.size());
    // The zero byte keeps label and value apart: without it, "ab" with "c" and "a" with "bc" would
    // be one message.
    return ofMessage(message.append(label).append('\0').append(bytes));
}
