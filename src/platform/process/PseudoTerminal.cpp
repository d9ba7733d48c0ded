#include "platform/process/PseudoTerminal.h"

#include "platform/process/ChildProcess.h"

#include <QFileInfo>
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

bool PseudoTerminal::gathersLines() const
{
    termios modes {};
    return tcgetattr(descriptor(), &modes) == 0 && (modes.c_lflag & ICANON);
}

QString PseudoTerminal::folder() const
{
    return QFileInfo(QString("/proc/%1/cwd").arg(tcgetpgrp(descriptor()))).canonicalFilePath();
}

QByteArray PseudoTerminal::childPath() const
{
    char path[64] {};
    ptsname_r(descriptor(), path, sizeof path);
    return path;
}
