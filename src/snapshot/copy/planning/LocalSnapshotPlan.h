#pragma once

#include "model/SnapshotRoot.h"
#include "platform/Error.h"

#include <QMap>
#include <QSet>

/// What becomes of the child rows of one relationship.
struct SnapshotRelationshipPolicy {
    enum class Kind { include, limit, exclude };

    Kind kind = Kind::include;
    /// For `limit`: the most children of one parent row.
    int limit = 0;

    bool operator==(const SnapshotRelationshipPolicy &) const = default;
};

/// By the id of the relationship. One that is missing gets the default limit.
using SnapshotRelationshipPolicies = QMap<QString, SnapshotRelationshipPolicy>;

struct SnapshotPlanningLimits {
    int maximumTotalRows = 100'000;
    int defaultChildLimit = 10'000;

    bool operator==(const SnapshotPlanningLimits &) const = default;
};

struct SnapshotTablePlan {
    SnapshotTableID table;
    int rowCount = 0;

    bool operator==(const SnapshotTablePlan &) const = default;
};

/// What the user must see before a plan runs.
struct SnapshotPlanWarning {
    enum class Kind {
        relationshipTruncated,
        rowBudgetReached,
        tableWithoutPrimaryKey,
        rowsMayBeHidden,
        tableUnreadable,
        parentsHidden
    };

    static SnapshotPlanWarning relationshipTruncated(QString relationshipID, int limit)
    {
        return { .kind = Kind::relationshipTruncated, .relationshipID = std::move(relationshipID), .limit = limit };
    }
    static SnapshotPlanWarning rowBudgetReached(int limit)
    {
        return { .kind = Kind::rowBudgetReached, .limit = limit };
    }
    static SnapshotPlanWarning tableWithoutPrimaryKey(SnapshotTableID table)
    {
        return { .kind = Kind::tableWithoutPrimaryKey, .table = std::move(table) };
    }
    /// By row-level security, from this login.
    static SnapshotPlanWarning rowsMayBeHidden(SnapshotTableID table)
    {
        return { .kind = Kind::rowsMayBeHidden, .table = std::move(table) };
    }

    static SnapshotPlanWarning tableUnreadable(SnapshotTableID table)
    {
        return { .kind = Kind::tableUnreadable, .table = std::move(table) };
    }
    /// Rows of the plan point to rows of this table that the login is not shown.
    static SnapshotPlanWarning parentsHidden(SnapshotTableID table)
    {
        return { .kind = Kind::parentsHidden, .table = std::move(table) };
    }

    Kind kind = Kind::relationshipTruncated;
    QString relationshipID;
    int limit = 0;
    SnapshotTableID table;

    /// The copy would be refused.
    bool preventsCopy() const;
    bool operator==(const SnapshotPlanWarning &) const = default;
    bool operator<(const SnapshotPlanWarning &other) const;
};

/// What the user reviews: the tables with their columns. The run reads the rows anew, as they are by then.
struct LocalSnapshotPlan {
    QList<SnapshotRoot> roots;
    /// Those with at least one row, sorted.
    QList<SnapshotTablePlan> tables;
    SnapshotRelationshipPolicies relationshipPolicies;
    QList<SnapshotPlanWarning> warnings;

    bool hasWarning(SnapshotPlanWarning::Kind kind) const;
    bool canBeCopied() const { return std::ranges::none_of(warnings, &SnapshotPlanWarning::preventsCopy); }
    QSet<SnapshotTableID> tableIDs() const;
};

int totalRowCount(const QList<SnapshotTablePlan> &tables);

class LocalSnapshotPlanningError final : public Error {
public:
    static LocalSnapshotPlanningError unknownRootTable(const SnapshotTableID &table);
    static LocalSnapshotPlanningError rootHasNoPredicates(const SnapshotTableID &table);
    static LocalSnapshotPlanningError rootRowNotFound();
    static LocalSnapshotPlanningError invalidRelationshipLimit(const QString &relationshipID);
    static LocalSnapshotPlanningError sourceUnreadable(const SnapshotTableID &table, const QString &reason);
    /// For the snapshot's own limit.
    static LocalSnapshotPlanningError sourceTooSlow(const SnapshotTableID &table);
    static LocalSnapshotPlanningError sourceReturnedUnknownColumn(const SnapshotTableID &table, const QString &column);

private:
    explicit LocalSnapshotPlanningError(QString message) : Error(std::move(message)) { }
};
