#pragma once

#include "model/result/DatabaseValue.h"

#include <QList>

struct SnapshotTableID {
    QString schema;
    QString name;

    bool operator==(const SnapshotTableID &) const = default;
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
