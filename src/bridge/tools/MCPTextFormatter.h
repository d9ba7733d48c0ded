#pragma once

#include "bridge/tools/QualifyingNames.h"
#include "bridge/tools/SchemaSearch.h"
#include "drift/check/DriftResult.h"
#include "engines/mongo/documents/MongoBSONDocument.h"
#include "engines/mongo/MongoCollectionEntry.h"
#include "model/engine/QueryPlan.h"
#include "model/result/QueryResult.h"
#include "wire/MCPRecords.h"

/// The texts that agents read. They are their only view of the database, so the layouts are fixed. Any thread may
/// call these.
namespace MCPTextFormatter {

/// Its last line counts the rows that were changed, else those that were read, and says so when not all of them are there.
/// The user allows no more than `highestLimit`.
QString formatQueryResult(const QueryResult &result, std::optional<qint64> rowLimit, qint64 highestLimit);
/// A plan that cannot be read as a tree is given as it came.
QString formatPlan(const QueryPlanResult &plan, DatabaseType databaseType);
/// `ormNotes` holds, by a table's name, how the project spells it.
QString formatSchema(QList<TableInfo> tables, const QualifyingNames &names,
                     const QHash<QString, QString> &ormNotes = {});
QString formatDriftResult(const DriftResult &result);
QString formatSearchResults(const QList<MCPSearchItem> &items);

QString formatMongoDatabases(QStringList names);
QString formatMongoCollections(const QList<MongoCollectionEntry> &entries);
QString formatMongoDocuments(const MongoDocuments &documents);

QString encodeConnections(const QList<MCPConnectionDescriptor> &connections);

}
