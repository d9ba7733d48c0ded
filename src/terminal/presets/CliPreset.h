#pragma once

#include "terminal/presets/TerminalLogin.h"

/// A command-line client. The raw values are the programs' names.
enum class CliPreset { psql, mysql, mongosh, redisCli };
constexpr auto rawValues(CliPreset) { return std::array { "psql", "mysql", "mongosh", "redis-cli" }; }

/// A client in a container outlives the `docker` that started it. It is found again by this variable, whose value is
/// its terminal's own.
inline constexpr char terminalMarkVariable[] = "BRINDLE_TERMINAL";

/// Carries a secret to a client, since a command line shows on the screen and stays in the shell's history.
struct CredentialsFile {
    QString path;
    QString content;
    /// For a client in a container: the container, and where the copy must lie in it.
    QString container;
    QString pathInContainer;
};

struct CliPresetResult {
    /// The line to type.
    QString command;
    /// Must be there by then.
    std::optional<CredentialsFile> file;
};

/// A client finds its login in a file of its own: the shell's variables may be another connection's, since tmux and the
/// user's start files bring theirs. Touches nothing.
CliPresetResult makeCommand(CliPreset preset, const TerminalLogin &login);

/// Those that a crash has left on this machine. Blocks.
void removeLeftOverCredentialsFiles();
