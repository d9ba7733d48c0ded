/*
 * Puts the text into an anonymous file in memory and names it by its path under /proc, which works
 * only while this process holds the descriptor open.
 */
#include "terminal/presets/ClientFile.h"

#include <QCoreApplication>
#include <sys/mman.h>
#include <sys/stat.h>
#include <tuple>

ClientFile::ClientFile(const QString &text) : m_descriptor(memfd_create("brindle", MFD_CLOEXEC))
{
    fchmod(m_descriptor.get(), S_IRUSR | S_IWUSR); // PostgreSQL's clients insist on it
    const QByteArray bytes = text.toUtf8();
    std::ignore = write(m_descriptor.get(), bytes.data(), size_t(bytes.size()));
}

QString ClientFile::path() const
{
    return QString("/proc/%1/fd/%2").arg(QCoreApplication::applicationPid()).arg(m_descriptor.get());
}
