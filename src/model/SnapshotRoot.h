#pragma once

#include "model/result/DatabaseValue.h"
#include "platform/text/CodePointOrder.h"

#include <QList>

struct SnapshotTableID {
    QString schema;
    QString name;

    /// "public.orders", never quoted.
    QString description() const { return schema + '.' + name; }

    bool operator==(const SnapshotTableID &) const = default;
    std::strong_ordering operator<=>(const SnapshotTableID &other) const
    {
        const auto bySchema = compareCodePoints(schema, other.schema);
        return bySchema != 0 ? bySchema : compareCodePoints(name, other.name);
    }
    friend size_t qHash(const SnapshotTableID &table, size_t seed = 0)
    {
        return qHashMulti(seed, table.schema, table.name);
    }
};

/// A column of the primary key and the value that it must have.
struct SnapshotPredicate {
    QString column;
    DatabaseValue value;

    bool operator==(const SnapshotPredicate &) const = default;
};

/// The row from which a local snapshot starts.
struct SnapshotRoot {
    SnapshotTableID table;
    QList<SnapshotPredicate> predicates;

    bool operator==(const SnapshotRoot &) const = default;
};
