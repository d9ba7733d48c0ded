#include "platform/process/PseudoTerminal.h"

#include "platform/process/ChildProcess.h"

#include <QFile>
#include <fcntl.h>
#include <sys/ioctl.h>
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

QByteArray PseudoTerminal::childPath() const
{
    char path[64] {};
    ptsname_r(descriptor(), path, sizeof path);
    return path;
}
