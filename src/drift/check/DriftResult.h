#pragma once

#include "drift/check/DriftCommand.h"
#include "platform/Error.h"
#include "platform/Timestamp.h"

#include <QStringList>
#include <QUuid>

enum class DriftStatus { missingInDB, missingInCode, different };
enum class DriftObjectType { table, column, index, foreignKey };
enum class DriftDirection { codeAhead, dbAhead, diverged };

/// One difference between what a project declares and what its database holds.
struct DriftItem {
    QUuid id = QUuid::createUuid();
    QString tableName;
    DriftObjectType objectType = DriftObjectType::table;
    /// Of an index or a foreign key: its columns, joined by ", ".
    QString objectName;
    DriftStatus status = DriftStatus::different;
    std::optional<QString> ormValue;
    std::optional<QString> dbValue;
    /// Names the kind of difference: "type", "nullable", "Index in code, not in database".
    std::optional<QString> detail;
};

/// Which side is ahead, given all items of one table.
DriftDirection driftDirection(const QList<DriftItem> &items);

struct PrismaDriftReport {
    enum class Status { inSync, drift };

    Status status = Status::inSync;
    /// Present exactly when there is drift.
    std::optional<QString> sql;
    QString cliVersion;
    QString defaultSchema;

    static constexpr auto scope
        = "Prisma-managed schema only. PostgreSQL CHECK constraints, triggers, views, policies, "
          "and other features not represented by Prisma are outside this result.";
    QString headline() const
    {
        return status == Status::drift ? "Prisma detected schema drift" : "Prisma-managed schema matches";
    }

    bool operator==(const PrismaDriftReport &) const = default;
};

/// The outcome of a check that ran.
struct DriftResult {
    QString ormName;
    QString schemaFilePath;
    DriftCommand resolveCommand;
    DriftCommand pullCommand;
    QList<DriftItem> items;
    Timestamp checkedAt;
    /// The tables that took part, on one side or on both.
    int totalDBTables = 0;
    std::optional<QString> sourceVersion;
    /// Prisma compares by itself: then there are no items, and this tells whether the schemas agree.
    std::optional<PrismaDriftReport> prismaReport;
    /// Sentences on what was not compared. They go wherever the result is shown.
    QStringList notes;
    /// Those of the database that belong to packages, and took no part.
    int packageTables = 0;

    /// "8 tables belong to packages and were not compared", or nothing.
    QString packagesText() const;
    /// Sorted, each once.
    QStringList driftedTables() const;
    QList<DriftItem> itemsForTable(const QString &tableName) const;
    /// The one that settles the differences of a table, given all its items.
    const DriftCommand &commandFor(const QList<DriftItem> &tableItems) const
    {
        return driftDirection(tableItems) == DriftDirection::dbAhead ? pullCommand : resolveCommand;
    }
};

/// The outcome of a check that could not run.
class DriftCheckFailure final : public Error {
public:
    explicit DriftCheckFailure(QString message, Timestamp checkedAt = currentTimestamp())
        : Error(std::move(message)),
          checkedAt(checkedAt)
    {
    }

    Timestamp checkedAt;
};
