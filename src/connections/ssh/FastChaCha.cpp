// libssh2 computes ChaCha20, its first choice of cipher, in plain C, and that is what limits a tunnel; its AES is
// slower still, being fed 16 bytes at a time. Where the library is linked statically, the linker leads that one
// function here (cmake/Libraries.cmake), and OpenSSL computes the same key stream several times as fast.

#include <bit>
#include <cstdint>
#include <libssh2.h>
#include <memory>
#include <openssl/evp.h>

/// The cipher's sixteen words, as its definition lays them out.
struct ChaChaState {
    uint32_t constants[4];
    uint8_t key[32];
    uint8_t counterAndNonce[16];
};

extern "C" {

// Weak, since a shared libssh2 keeps the function to itself, and then nothing comes here.
[[gnu::weak]] void __real_chacha_encrypt_bytes(ChaChaState *state, const uint8_t *input, uint8_t *output,
                                               unsigned size);

void __wrap_chacha_encrypt_bytes(ChaChaState *state, const uint8_t *input, uint8_t *output, unsigned size)
{
    // The function is private to the library. This version sets the counter before each call, so it need not advance.
    constexpr bool isKnownLibrary = LIBSSH2_VERSION_NUM == 0x010b01 && std::endian::native == std::endian::little;
    constexpr unsigned shortestWorthwhile = 512;
    if (isKnownLibrary && size >= shortestWorthwhile) {
        const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                     EVP_CIPHER_CTX_free);
        int written = 0;
        if (cipher && EVP_EncryptInit_ex(cipher.get(), EVP_chacha20(), nullptr, state->key, state->counterAndNonce)
            && EVP_EncryptUpdate(cipher.get(), output, &written, input, int(size)))
            return;
    }
    __real_chacha_encrypt_bytes(state, input, output, size);
}
}
