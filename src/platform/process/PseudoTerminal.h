#pragma once

#include "platform/files/FileDescriptor.h"

#include <QString>

/// Our end of the terminal that a ChildProcess runs on.
class PseudoTerminal {
public:
    /// Throws ChildProcessError.
    PseudoTerminal(int rows, int columns);

    /// The program in the foreground is told.
    void resize(int rows, int columns) const;
    /// Never waits: gives how many of the bytes the terminal has taken.
    qsizetype type(QByteArrayView bytes) const;
    /// Whether the system gathers whole lines, as it does for each program that does not edit them itself.
    bool gathersLines() const;

    /// In which the program in the foreground works now. Empty if there is none, or it is another user's.
    QString folder() const;

    int descriptor() const { return m_descriptor.get(); }
    /// The device at the child's end.
    QByteArray childPath() const;

private:
    FileDescriptor m_descriptor;
};
