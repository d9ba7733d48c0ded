#pragma once

#include "ai/service/providers/CLIProviderKind.h"
#include "ai/service/providers/StreamedEvent.h"
#include "platform/process/ChildProcess.h"

/// Reads the JSON lines that one run of an AI program writes.
class CLIStreamDecoder {
public:
    explicit CLIStreamDecoder(CLIProviderKind kind) : m_kind(kind) { }

    /// The snapshots that this piece of output completes, oldest first.
    QStringList append(const QByteArray &chunk);
    /// The answer, once the program has ended. Throws what went wrong, also after some text: half a DELETE may lack
    /// its WHERE.
    QString finish(const ChildProcess::Result &result);
    /// What the program said against its own work, if it had to be ended; empty for nothing.
    QString lastComplaint(const QString &standardError) const;

private:
    void readLine(const QByteArray &line);
    void readClaudeEvent(const StreamedEvent &event);
    void readCodexEvent(const StreamedEvent &event);

    CLIProviderKind m_kind;
    QByteArray m_unfinishedLine;
    QString m_text;
    /// The program has given up, for this reason.
    std::optional<QString> m_failure;
    /// A complaint that no answer has followed.
    std::optional<QString> m_warning;
    /// The program has handed over the text as its answer, and not only while it was written.
    bool m_isWhole = false;
    bool m_hasEvents = false;
    bool m_hasMalformedLine = false;
    /// The model had to stop in the middle. The program then asks for the rest, which alone is no answer.
    bool m_isCutOff = false;
};
