#include "engines/sql/ConnectDeadline.h"

#include "model/engine/DatabaseError.h"

QStringList ConnectDeadline::lookUp(const QString &host) const
try {
    return lookUpHost(host, m_timer, m_waiter.stopToken());
} catch (const DialError &error) {
    if (m_waiter.isStopped())
        throw DatabaseError::queryCancelled();
    throw DatabaseError::connectionFailed(QString("Could not resolve %1: %2").arg(host, error.message()));
}

DialledServer ConnectDeadline::dial(const QString &host, qint64 port) const
try {
    return ::dial(lookUp(host), quint16(port), m_timer, m_waiter);
} catch (const DialError &error) {
    throwIfOver();
    throw DatabaseError::connectionFailed(
        QString("Could not connect to %1, port %2: %3").arg(host, QString::number(port), error.message()));
}

bool ConnectDeadline::waitFor(int socket, short event, qsizetype parts) const
{
    const QDeadlineTimer part(m_timer.remainingTimeAsDuration() / parts, Qt::PreciseTimer);
    while (!m_waiter.isStopped() && !part.hasExpired()) {
        if (m_waiter.waitFor({ socket, event }, std::chrono::milliseconds(part.remainingTime())))
            return true;
    }
    return false;
}

std::chrono::seconds ConnectDeadline::remaining() const
{
    const auto time = std::chrono::ceil<std::chrono::seconds>(m_timer.remainingTimeAsDuration());
    return std::max(time, std::chrono::seconds(1));
}

void ConnectDeadline::throwIfOver() const
{
    if (m_waiter.isStopped())
        throw DatabaseError::queryCancelled();
    if (m_timer.hasExpired())
        throw DatabaseError::connectionFailed("The connection attempt timed out.");
}
