#pragma once

#include <QList>
#include <sys/types.h>

// A shell runs each job in a process group of its own, which a signal to the shell's group does not reach. `shell` is
// the leader of their session.

/// A shell does not always pass a hang-up on.
void hangUpOnJobs(pid_t shell);

/// Those that still read from the terminal or write to it; so not those that were started with `nohup`.
QList<pid_t> jobsOnTerminal(pid_t shell);
