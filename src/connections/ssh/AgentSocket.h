#pragma once

#include <QCoroTask>
#include <QString>
#include <optional>

/// The path of the SSH agent's socket: the configured one, else the one that the program was started with, else that
/// of the desktop session. Empty without any. What is found also becomes SSH_AUTH_SOCK, for child processes.
QCoro::Task<QString> chooseAgentSocket(std::optional<QString> configured);
