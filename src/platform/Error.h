#pragma once

#include <QString>
#include <exception>

/// The base of the program's errors: each carries the sentence that the user reads.
class Error : public std::exception {
public:
    explicit Error(QString message) : m_message(std::move(message)), m_utf8(m_message.toUtf8()) { }

    const QString &message() const { return m_message; }
    const char *what() const noexcept override { return m_utf8.constData(); }

    /// The user asked for this end, so it is no failure to complain about.
    virtual bool isCancellation() const { return false; }

private:
    QString m_message;
    QByteArray m_utf8;
};

class UserCancelled final : public Error {
public:
    UserCancelled() : Error("The operation was cancelled.") { }
    bool isCancellation() const override { return true; }
};

inline QString errorMessage(const std::exception &error) { return QString::fromUtf8(error.what()); }

inline bool isCancellation(const std::exception &error)
{
    const auto *own = dynamic_cast<const Error *>(&error);
    return own && own->isCancellation();
}
