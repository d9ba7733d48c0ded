#pragma once

#include "terminal/presets/TerminalLogin.h"

/// A command-line client. The raw values are the programs' names.
enum class CliPreset { psql, mysql, mongosh, redisCli };
constexpr auto rawValues(CliPreset) { return std::array { "psql", "mysql", "mongosh", "redis-cli" }; }

/// For `sh`: runs the client in the surroundings that the user's login shell makes, and logged in if the login is for one
/// of its kind. Whatever a start file says of servers counts for nothing. It needs the files that it adds.
QString clientScript(CliPreset client, const std::optional<TerminalLogin> &login, std::vector<ClientFile> &files);
