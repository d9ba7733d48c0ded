/*
 * Opens a connection of its own to a MySQL server and decides, before the client library logs in,
 * how that server may be used. The work goes in a fixed order: dial, read the server's greeting,
 * ask for TLS, shake hands with the certificate verified, then take the certificate's digest. Each
 * step reads or writes the same Socket, whose waits share one deadline. A failed step throws, so a
 * returned result means that the login's TLS mode was satisfied.
 */
#include "engines/sql/mysql/MySQLServerCheck.h"

#include "engines/sql/OpenLine.h"
#include "engines/sql/mysql/MySQLErrorText.h"
#include "model/connection/CertificateAuthorities.h"
#include "model/engine/DatabaseError.h"

#include <QHostAddress>
#include <QScopeGuard>
#include <QUrl>
#include <QtEndian>
#include <errmsg.h>
#include <mysql.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>

namespace {

// The release function is part of the type, and T follows from the pointer:
// owned<SSL_free>(session) calls SSL_free on every way out, also when fail() throws.
template <auto release, typename T> auto owned(T *pointer)
{
    return std::unique_ptr<T, decltype(release)>(pointer, release);
}

[[noreturn]] void fail(const QString &detail) { throw DatabaseError::connectionFailed(detail); }

/// A TCP connection whose waits end with the deadline.
class Socket {
public:
    // The deadline is kept by reference, so it must outlive the socket.
    Socket(FileDescriptor connected, const ConnectDeadline &deadline)
        : m_socket(std::move(connected)),
          m_deadline(deadline)
    {
    }

    // Returns exactly the bytes asked for. TCP may deliver a packet in pieces, so it goes on until
    // all have come; a close by the server midway counts as a lost connection.
    QByteArray read(qsizetype size) const
    {
        QByteArray bytes(size, '\0');
        for (qsizetype filled = 0; filled < size;) {
            waitFor(POLLIN);
            const ssize_t count = recv(descriptor(), bytes.data() + filled, size - filled, 0);
            if (count <= 0)
                fail(mySQLErrorText(CR_SERVER_LOST, {}));
            filled += count;
        }
        return bytes;
    }

    void write(const QByteArray &bytes) const
    {
        // MSG_NOSIGNAL turns a write to a closed connection into an error; otherwise SIGPIPE could
        // end the program. The only packet written has 36 bytes, and a partial send counts as a
        // loss.
        if (send(descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL) != bytes.size())
            fail(mySQLErrorText(CR_SERVER_LOST, {}));
    }

    void waitFor(short event) const
    {
        if (!m_deadline.waitFor(descriptor(), event))
            m_deadline.throwIfOver();
    }

    int descriptor() const { return m_socket.get(); }

private:
    FileDescriptor m_socket;
    const ConnectDeadline &m_deadline;
};

// A packet begins with three bytes of its length and one of its place in the exchange.
constexpr int headerSize = 4;

bool greetingOffersTLS(const Socket &socket)
{
    // The mask drops the fourth byte, the packet's number: 4A 00 00 01 reads as 0x0100004A and
    // leaves 0x4A, a length of 74.
    const quint32 length = qFromLittleEndian<quint32>(socket.read(headerSize)) & 0xFF'FFFF;
    constexpr quint32 longestGreeting = 1024;
    // A refusal needs three bytes, its mark and a two-byte code, or the reads below would pass the
    // end. The upper limit bounds what an unknown server can make us allocate and wait for.
    if (length < 3 || length > longestGreeting)
        fail(mySQLErrorText(CR_MALFORMED_PACKET, {}));
    const QByteArray greeting = socket.read(length);
    if (greeting.startsWith('\xFF')) // a refusal, such as "Too many connections"
        fail(mySQLErrorText(qFromLittleEndian<quint16>(greeting.data() + 1), greeting.sliced(3)));

    // The server's version ends with a NUL; the connection's number, a salt and a filler precede the capabilities.
    const qsizetype capabilities = greeting.indexOf('\0') + 1 + 4 + 8 + 1;
    // With version "8.0.36" the NUL is at 7, so the capabilities start at 21 and the greeting
    // needs 23 bytes. Without any NUL, indexOf gives -1 and the sum is 13, which the same check of
    // the size covers.
    if (greeting[0] != PROTOCOL_VERSION || capabilities + 2 > greeting.size())
        fail(mySQLErrorText(CR_MALFORMED_PACKET, {}));
    // These are the lower two bytes of the capabilities, and CLIENT_SSL lies among them.
    return qFromLittleEndian<quint16>(greeting.data() + capabilities) & CLIENT_SSL;
}

/// The fixed beginning of a login packet, without a user.
QByteArray requestForTLS()
{
    constexpr quint32 length = 32;
    constexpr char utf8mb4 = 45;
    QByteArray packet(headerSize + length, '\0');
    // Writes both parts of the header at once: 0x01000020 becomes 20 00 00 01, a length of 32 and
    // the number 1, as the greeting had 0.
    qToLittleEndian<quint32>(length | 1 << 24, packet.data());
    qToLittleEndian<quint32>(CLIENT_MYSQL | CLIENT_PROTOCOL_41 | CLIENT_SECURE_CONNECTION | CLIENT_SSL,
                             packet.data() + headerSize);
    // The character set follows four bytes of capabilities and four of the largest packet size;
    // the rest stays zero.
    packet[headerSize + 8] = utf8mb4;
    return packet;
}

// True where the chain leads to no authority known here. An expired certificate or a wrong name
// gives false, since trusting another authority would not help there.
bool isForWantOfAuthority(long verdict)
{
    switch (verdict) {
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE: return true;
    default: return false;
    }
}

QString handshakeFailure(const SSL *session, SSLMode mode)
{
    // The verdict on the certificate goes first, as it names the cause better than the general
    // handshake error. It is X509_V_OK also when the handshake broke for another reason; then the
    // list of errors is asked, which is empty if the server just hung up.
    const long verdict = SSL_get_verify_result(session);
    const char *reason = ERR_reason_error_string(ERR_peek_error());
    QString text = verdict == X509_V_OK
        ? QString("The TLS handshake failed: %1.").arg(reason ? reason : "the server closed the connection")
        : QString("The server's certificate was refused: %1.").arg(X509_verify_cert_error_string(verdict));
    if (isForWantOfAuthority(verdict))
        text += QString(" ") + howToTrustCertificate;
    if (mode == SSLMode::prefer)
        text += " The SSL mode \"disable\" connects without TLS.";
    return text;
}

void expectName(SSL *session, const QString &host)
{
    const bool isAddress = !QHostAddress(host).isNull();
    // Certificates hold international names in their ASCII form, so "bücher.example" is compared
    // as "xn--bcher-kva.example". A name that cannot be converted comes out empty and is refused
    // below.
    const QByteArray name = isAddress ? host.toUtf8() : QUrl::toAce(host);
    // OpenSSL takes an empty name for the wish to check none.
    if (name.isEmpty() || !SSL_set1_host(session, name))
        fail(QString("No certificate can be checked against the host name \"%1\".").arg(host));
    // The name sent along lets a server with several certificates choose the right one; TLS allows
    // no addresses there.
    if (!isAddress)
        SSL_set_tlsext_host_name(session, name.data());
}

QByteArray fingerprintOfTrustedCertificate(const Socket &socket, const MySQLLogin &login)
{
    // What stays in the thread's list of errors would be taken for a failure of the next TLS connection.
    ERR_clear_error();
    // Declared before the context and session, so it runs after both are freed and clears also
    // what their release leaves behind.
    const auto clearErrors = qScopeGuard(ERR_clear_error);

    const auto context = owned<SSL_CTX_free>(SSL_CTX_new(TLS_client_method()));
    SSL_CTX_set_default_verify_paths(context.get());
    // Makes SSL_connect itself fail on a certificate that does not verify, in every mode that gets
    // here, "prefer" included. The name is checked only with verifyFull.
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    const auto session = owned<SSL_free>(SSL_new(context.get()));
    // The session only borrows the descriptor: SSL_free leaves it open, and the Socket keeps it.
    SSL_set_fd(session.get(), socket.descriptor());
    if (login.sslMode == SSLMode::verifyFull)
        expectName(session.get(), login.certificateHost);

    // When the handshake needs more bytes or room to send, it waits within the deadline and calls
    // SSL_connect again, which resumes where it stopped.
    for (int state; (state = SSL_connect(session.get())) != 1;) {
        switch (SSL_get_error(session.get(), state)) {
        case SSL_ERROR_WANT_READ: socket.waitFor(POLLIN); break;
        case SSL_ERROR_WANT_WRITE: socket.waitFor(POLLOUT); break;
        default: fail(handshakeFailure(session.get(), login.sslMode));
        }
    }

    const X509 *certificate = SSL_get0_peer_certificate(session.get());
    // The digest's 20 bytes become 40 hexadecimal digits.
    QByteArray digest(SHA_DIGEST_LENGTH, '\0');
    if (!certificate || !X509_digest(certificate, EVP_sha1(), reinterpret_cast<uchar *>(digest.data()), nullptr))
        fail("The server showed no certificate.");
    return digest.toHex();
}

}

TrustedMySQLServer checkMySQLServer(const MySQLLogin &login, const ConnectDeadline &deadline)
{
    // The library gets an address, since its own look-up cannot be stopped.
    if (login.sslMode == SSLMode::disable && !QHostAddress(login.host).isNull())
        return { login.host };
    // Even without TLS a host name is dialled, to learn an address that answers.
    auto [connected, address] = deadline.dial(login.host, login.port);
    if (login.sslMode == SSLMode::disable)
        return { address };

    const Socket socket(std::move(connected), deadline);
    if (!greetingOffersTLS(socket)) {
        // Only "prefer" goes on in plain text.
        if (login.sslMode != SSLMode::prefer)
            throw tlsNotOffered();
        return { .address = address, .isOverheard = leavesThisMachine(address) };
    }
    // The server starts TLS only after this packet, so it must precede the handshake.
    socket.write(requestForTLS());
    return { .address = address, .fingerprint = fingerprintOfTrustedCertificate(socket, login) };
}
