#pragma once

#include <QByteArray>
#include <memory>

struct Connection;

/// Reads along while a client that is not ours logs in to a server. Both calls throw DatabaseError where the client would
/// give the password away, and then `refusal` is what it gets instead, in its server's language.
class LoginWatch {
public:
    /// Null for an engine whose clients need none.
    static std::unique_ptr<LoginWatch> forServerOf(const Connection &connection);
    virtual ~LoginWatch() = default;

    /// What the client says, before the server gets it.
    virtual void hear(const QByteArray &fromClient) = 0;
    /// How much of what the server has said the client may have now.
    virtual qsizetype allow(const QByteArray &fromServer) = 0;
    virtual QByteArray refusal(const QString &reason) const = 0;

    /// The password is not asked for any more, or nobody can read it on the line.
    bool isOver() const { return m_isOver; }

protected:
    bool m_isOver = false;
};
