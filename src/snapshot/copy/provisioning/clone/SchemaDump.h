#pragma once

// What `pg_dump` is asked for, and what `sed` changes so that a new server takes it.

#include "snapshot/copy/provisioning/SnapshotProcessRunner.h"

struct SchemaDump {
    QStringList arguments;
    /// Of `sed -E`.
    QStringList expressions;

    static SchemaDump plain();
    /// Only `schema`; without it, all but the schemas that the Supabase image brings along.
    static SchemaDump ofSupabase(const std::optional<QString> &schema = {});

    /// For a login that may not make them.
    void leaveOutEventTriggers();

    /// `\restrict` keeps `psql` from running commands that the source has planted in the dump, so its lines are
    /// dropped only for a `psql` that would stop at them.
    SnapshotProcessSpec filter(bool psqlKnowsRestrict) const;

    /// A query for the source whose rows, given to `psql`, create what the dump takes for granted and a new server may
    /// lack: roles, and the collations that come with an operating system.
    QString prerequisitesQuery() const;
};
