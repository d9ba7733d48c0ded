/*
 * Names one column by its table and name, as a key for hashes and sets; equality and hash cover
 * the same two members, while the listing order compares the dotted descriptions.
 */
#pragma once

#include "model/SnapshotRoot.h"

#include <QHash>

struct SnapshotColumnID {
    SnapshotTableID table;
    QString column;

    /// "public.users.email"
    QString description() const { return table.description() + '.' + column; }

    bool operator==(const SnapshotColumnID &) const = default;
    bool isListedBefore(const SnapshotColumnID &other) const
    {
        return compareCodePoints(description(), other.description()) < 0;
    }
    friend size_t qHash(const SnapshotColumnID &id, size_t seed = 0) { return qHashMulti(seed, id.table, id.column); }
};
