#include "engines/mongo/driver/MongoReplyGuard.h"

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "model/engine/Login.h"

#include <QDeadlineTimer>
#include <QtEndian>
#include <span>

namespace {

constexpr qsizetype headerSize = 16;
constexpr int32_t opReply = 1;
constexpr int32_t opMessage = 2013;

int32_t numberAt(const QByteArray &message, qsizetype index)
{
    return qFromLittleEndian<int32_t>(message.constData() + index);
}

void setNumber(QByteArray &message, qsizetype index, qsizetype number)
{
    qToLittleEndian(int32_t(number), message.data() + index);
}

bool isSoundBSON(const uint8_t *document, size_t size, int level = 0)
{
    constexpr int deepestLevel = 250; // servers store 100, and wrap them in a few more
    bson_iter_t field;
    if (level > deepestLevel || !bson_iter_init_from_data(&field, document, size))
        return false;
    while (bson_iter_next(&field)) {
        uint32_t innerSize = 0;
        const uint8_t *inner = nullptr;
        if (BSON_ITER_HOLDS_DOCUMENT(&field)) {
            bson_iter_document(&field, &innerSize, &inner);
        } else if (BSON_ITER_HOLDS_ARRAY(&field)) {
            bson_iter_array(&field, &innerSize, &inner);
        } else if (BSON_ITER_HOLDS_CODEWSCOPE(&field)) {
            uint32_t length = 0;
            if (bson_iter_codewscope(&field, &length, &innerSize, &inner)[length] != '\0')
                return false;
        }
        if (inner && !isSoundBSON(inner, innerSize, level + 1))
            return false;
    }
    return field.err_off == 0;
}

qsizetype documentStart(int32_t operation) { return operation == opReply ? 36 : 21; }

/// The driver itself checks how a message is put together, and looks at no document but the first.
bool isSoundReply(const QByteArray &message)
{
    const int32_t operation = numberAt(message, 12);
    const qsizetype start = documentStart(operation);
    if ((operation != opReply && operation != opMessage) || message.size() < start + 4)
        return false;
    if (operation == opMessage && message[start - 1] != 0) // the kind of section that holds one document
        return false;
    const int32_t size = numberAt(message, start);
    return size > 0 && size <= message.size() - start
        && isSoundBSON(reinterpret_cast<const uint8_t *>(message.constData()) + start, size_t(size));
}

/// Of a sound reply: what the server answers to a login, which may have come with the greeting.
QByteArray loginChallenge(const QByteArray &message)
{
    const qsizetype start = documentStart(numberAt(message, 12));
    const auto *document = reinterpret_cast<const uint8_t *>(message.constData()) + start;
    for (const char *name : { "payload", "speculativeAuthenticate.payload" }) {
        bson_iter_t field, payload;
        if (!bson_iter_init_from_data(&field, document, size_t(numberAt(message, start)))
            || !bson_iter_find_descendant(&field, name, &payload) || !BSON_ITER_HOLDS_BINARY(&payload))
            continue;
        uint32_t size = 0;
        const uint8_t *bytes = nullptr;
        bson_iter_binary(&payload, nullptr, &size, &bytes);
        return QByteArray(reinterpret_cast<const char *>(bytes), size);
    }
    return {};
}

QByteArray refusalOf(const QByteArray &reply, const char *reason)
{
    const MongoBSONDocument error(
        BCON_NEW("ok", BCON_INT32(0), "code", BCON_INT32(22), "codeName", "InvalidBSON", "errmsg", BCON_UTF8(reason)));
    const int32_t operation = numberAt(reply, 12) == opReply ? opReply : opMessage;
    const qsizetype start = documentStart(operation);
    QByteArray message = reply.first(headerSize) + QByteArray(start - headerSize, 0);
    message.append(reinterpret_cast<const char *>(bson_get_data(error.raw())), error.raw()->len);
    setNumber(message, 0, message.size());
    setNumber(message, 12, operation);
    if (operation == opReply)
        setNumber(message, start - 4, 1); // one document
    return message;
}

class GuardedStream : public mongoc_stream_t {
public:
    explicit GuardedStream(mongoc_stream_t *base) : mongoc_stream_t {}, m_base(base)
    {
        type = 100; // none of the driver's own
        destroy = [](mongoc_stream_t *stream) { delete self(stream); };
        close = [](mongoc_stream_t *stream) { return mongoc_stream_close(self(stream)->m_base); };
        flush = [](mongoc_stream_t *stream) { return mongoc_stream_flush(self(stream)->m_base); };
        writev = [](mongoc_stream_t *stream, mongoc_iovec_t *pieces, size_t count, int32_t timeout) {
            return mongoc_stream_writev(self(stream)->m_base, pieces, count, timeout);
        };
        readv = [](mongoc_stream_t *stream, mongoc_iovec_t *pieces, size_t count, size_t leastBytes, int32_t timeout) {
            return self(stream)->read({ pieces, count }, leastBytes, timeout);
        };
        get_base_stream = [](mongoc_stream_t *stream) { return self(stream)->m_base; };
        check_closed = [](mongoc_stream_t *stream) { return mongoc_stream_check_closed(self(stream)->m_base); };
        timed_out = [](mongoc_stream_t *stream) { return mongoc_stream_timed_out(self(stream)->m_base); };
        should_retry = [](mongoc_stream_t *stream) { return mongoc_stream_should_retry(self(stream)->m_base); };
    }
    ~GuardedStream() { mongoc_stream_destroy(m_base); }
    GuardedStream(const GuardedStream &) = delete;
    GuardedStream &operator=(const GuardedStream &) = delete;

private:
    static GuardedStream *self(mongoc_stream_t *stream) { return static_cast<GuardedStream *>(stream); }

    /// The driver asks for a message's length and then for the rest, never for more than one message.
    ssize_t read(std::span<const mongoc_iovec_t> pieces, size_t leastBytes, int32_t timeout)
    {
        if (m_takenBytes == m_message.size()) {
            if (const ssize_t result = receiveMessage(leastBytes > 0, timeout); result <= 0)
                return result;
        }
        size_t count = 0;
        for (const mongoc_iovec_t &piece : pieces) {
            const size_t size = std::min(piece.iov_len, size_t(m_message.size() - m_takenBytes));
            memcpy(piece.iov_base, m_message.constData() + m_takenBytes, size);
            m_takenBytes += qsizetype(size);
            count += size;
        }
        return count >= leastBytes ? ssize_t(count) : -1;
    }

    /// Positive when a whole message is there. What has come of it is kept for the next call.
    ssize_t receiveMessage(bool waits, int32_t timeout)
    {
        constexpr qsizetype largestStep = 1 << 20; // a wrong length costs no memory
        const QDeadlineTimer deadline(timeout);
        for (qsizetype size = headerSize; m_incoming.size() < size;) {
            const qsizetype known = m_incoming.size();
            m_incoming.resize(std::min(size, known + largestStep));
            const ssize_t count
                = mongoc_stream_read(m_base, m_incoming.data() + known, size_t(m_incoming.size() - known), waits,
                                     timeout > 0 ? int32_t(deadline.remainingTime()) : timeout);
            m_incoming.resize(known + std::max<ssize_t>(count, 0));
            if (count <= 0)
                return count;
            if (m_incoming.size() >= headerSize)
                size = std::max<qsizetype>(numberAt(m_incoming, 0), headerSize);
        }
        if (!isSoundReply(m_incoming))
            m_message = refusalOf(m_incoming, "The server's reply is damaged.");
        else if (asksForEndlessHashing(loginChallenge(m_incoming)))
            m_message = refusalOf(m_incoming, hashingRefused);
        else
            m_message = std::exchange(m_incoming, {});
        m_incoming.clear();
        m_takenBytes = 0;
        return 1;
    }

    mongoc_stream_t *m_base;
    QByteArray m_incoming;
    QByteArray m_message;
    qsizetype m_takenBytes = 0;
};

}

mongoc_stream_t *guardReplies(mongoc_stream_t *owned) { return new GuardedStream(owned); }
