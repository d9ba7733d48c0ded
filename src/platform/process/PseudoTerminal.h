#pragma once

#include "platform/files/FileDescriptor.h"

#include <QByteArray>

/// Our end of the terminal that a ChildProcess runs on.
class PseudoTerminal {
public:
    /// Throws ChildProcessError.
    PseudoTerminal(int rows, int columns);

    /// The program in the foreground is told.
    void resize(int rows, int columns) const;
    /// Never waits: gives how many of the bytes the terminal has taken.
    qsizetype type(QByteArrayView bytes) const;

    /// The name of the program that gets what is typed.
    QString programInForeground() const;
    /// Whether that is the one that the terminal was opened for.
    bool isOwnerInForeground() const;

    /// The program reads each key and shows it by itself, as a shell does at its prompt. For a question, also one that
    /// takes a single key, the terminal shows it.
    bool isReadingKeys() const;
    /// Whether a program waits for an answer, rather than being busy behind a line such as "Loading… ". Also true where the
    /// system keeps that to itself.
    bool isAsking() const;

    int descriptor() const { return m_descriptor.get(); }
    /// The device at the child's end.
    QByteArray childPath() const;

private:
    FileDescriptor m_descriptor;
};
