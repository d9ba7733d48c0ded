#pragma once

// ~/.brindle/fix-audit.log, which only grows and is the user's alone. A failure to write it stops nothing.

#include <QString>

struct CommandResult;
struct ResolvedCommand;

/// Puts the time before the entry and a line break after it.
void appendFixAuditEntry(const QString &entry);
void appendFixAuditEntry(const ResolvedCommand &command, const CommandResult &result);
