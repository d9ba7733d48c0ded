#pragma once

/// Gives a row for each session that waits for a lock: its `pid`, and those of its `blockers`. Logins without special rights
/// see no more than this.
constexpr auto whoWaitsForLocks = "SELECT pid, pg_catalog.pg_blocking_pids(pid) AS blockers "
                                  "FROM (SELECT DISTINCT pid FROM pg_catalog.pg_locks WHERE NOT granted) AS each";
