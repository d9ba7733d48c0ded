#pragma once

#include "drift/check/DriftResult.h"
#include "drift/check/ORMSchemaParser.h"
#include "support/SQLTestDatabase.h"

/// A line for each item: "posts column title missingInDB", and for one that differs "posts column title nullable".
QStringList driftLines(const DriftResult &result);

/// A project of tests/drift/check/projects, with a real database made from the SQL that its ORM produced on that
/// engine: postgresql.sql, mysql.sql or sqlite.sql in its folder.
class StoredProject {
public:
    struct Change {
        QString sql;
        /// As `driftLines` writes them.
        QStringList items;
        /// Empty for all.
        QList<DatabaseType> engines = {};
    };

    StoredProject(const QString &ormName, const QString &folderName, DatabaseType type, const QString &configPath = {});
    /// For a project that lies elsewhere.
    StoredProject(const QString &ormName, const ORMProject &project, const QString &sql);

    DriftResult compare() const;
    void expectNoDrift() const;
    /// Makes the changes one on top of the other: each must add exactly its items, and take none away.
    void expectEach(const QList<Change> &changes) const;

    QString root;
    SQLTestDatabase database;
    ORMSchemaInfo declared;
};
