#pragma once

#include "engines/mongo/documents/MongoBSONDocument.h"
#include "model/SchemaInfo.h"

#include <QHash>

class MongoSession;

/// MongoDB keeps no catalogue of fields, so a collection's columns are inferred from its first documents. Each
/// collection is sampled once in the sampler's life.
class MongoSchemaSampler {
public:
    /// Each field gets its most frequent type; without documents there is the one column "_id".
    static QList<ColumnDefinition> inferColumns(const MongoDocuments &documents);

    /// One entry for each database. Views stand among its tables. A database whose collections the server refuses to
    /// list is left out, and so are indexes that it refuses to list.
    SchemaInfo fetchSchema(MongoSession &session);
    /// The same without columns and indexes.
    static SchemaInfo fetchNames(MongoSession &session);

private:
    QHash<std::pair<QString, QString>, TableInfo> m_sampled;
};
