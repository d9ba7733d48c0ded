#include "platform/process/PseudoTerminal.h"

#include "platform/process/ChildProcess.h"

#include <QDir>
#include <QFile>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <termios.h>
#include <unistd.h>

PseudoTerminal::PseudoTerminal(int rows, int columns)
    : m_descriptor(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK))
{
    termios modes {};
    if (!m_descriptor || unlockpt(descriptor()) != 0 || tcgetattr(descriptor(), &modes) != 0)
        throw ChildProcessError(ChildProcessError::Kind::launchFailed, qt_error_string());
    modes.c_iflag |= IUTF8; // Backspace takes a whole character
    tcsetattr(descriptor(), TCSANOW, &modes);
    resize(rows, columns);
}

void PseudoTerminal::resize(int rows, int columns) const
{
    const winsize size { .ws_row = quint16(rows), .ws_col = quint16(columns) };
    ioctl(descriptor(), TIOCSWINSZ, &size);
}

qsizetype PseudoTerminal::type(QByteArrayView bytes) const
{
    return std::max<qsizetype>(0, write(descriptor(), bytes.data(), size_t(bytes.size())));
}

bool PseudoTerminal::isOwnerInForeground() const
{
    const pid_t group = tcgetpgrp(descriptor());
    return group <= 0 || group == tcgetsid(descriptor());
}

QString PseudoTerminal::programInForeground() const
{
    QFile name(QString("/proc/%1/comm").arg(tcgetpgrp(descriptor())));
    const QString program = name.open(QFile::ReadOnly) ? QString::fromUtf8(name.readAll()).trimmed() : QString();
    return program.isEmpty() ? "A program" : program; // the first of a pipeline may have ended
}

bool PseudoTerminal::isReadingKeys() const
{
    termios modes {};
    return tcgetattr(descriptor(), &modes) == 0 && !(modes.c_lflag & (ICANON | ECHO));
}

bool PseudoTerminal::isAsking() const
{
    termios modes {};
    tcgetattr(descriptor(), &modes);
    if ((modes.c_lflag & (ICANON | ECHO)) != (ICANON | ECHO))
        return true; // for a password or a single key
    const pid_t session = tcgetsid(descriptor());
    const auto isWaiting = [&](const QString &process) {
        if (getsid(process.toInt()) != session)
            return false;
        QFile file("/proc/" + process + "/syscall");
        const QList<QByteArray> call = file.open(QFile::ReadOnly) ? file.readAll().split(' ') : QList<QByteArray>();
        if (call.size() < 2)
            return call.isEmpty();
        const int number = call[0].toInt(), argument = call[1].toInt(nullptr, 0);
        if (number != SYS_read && number != SYS_pselect6)
            return false;
        const int source = number == SYS_read ? argument : argument - 1;
        const QString path = QFile::symLinkTarget(QString("/proc/%1/fd/%2").arg(process).arg(source));
        return path == "/dev/tty" || path == QFile::decodeName(childPath());
    };
    return std::ranges::any_of(QDir("/proc").entryList({ "[0-9]*" }, QDir::Dirs), isWaiting);
}

QByteArray PseudoTerminal::childPath() const
{
    char path[64] {};
    ptsname_r(descriptor(), path, sizeof path);
    return path;
}
