#pragma once

#include "snapshot/copy/planning/SchemaRelationshipGraph.h"
#include "support/SQLTestDatabase.h"

/// A new PostgreSQL database, and its tables as the catalog describes them.
struct SchemaOnServer : SQLTestDatabase {
    explicit SchemaOnServer(const QString &sql) : SQLTestDatabase(DatabaseType::postgresql, sql) { }

    SchemaInfo info = wait(engine->fetchSchema());
    SchemaRelationshipGraph graph { info };
    QSet<SnapshotTableID> tables { graph.tables.keyBegin(), graph.tables.keyEnd() };
};

inline SnapshotTableID publicTable(const QString &name) { return { "public", name }; }
