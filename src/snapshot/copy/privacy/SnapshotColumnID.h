#pragma once

#include "model/SnapshotRoot.h"

#include <QHash>

struct SnapshotColumnID {
    SnapshotTableID table;
    QString column;

    /// "public.users.email"
    QString description() const { return table.schema + '.' + table.name + '.' + column; }

    bool operator==(const SnapshotColumnID &) const = default;
    friend size_t qHash(const SnapshotColumnID &id, size_t seed = 0)
    {
        return qHashMulti(seed, id.table.schema, id.table.name, id.column);
    }
};
