#include "engines/mongo/MongoSchemaSampler.h"

#include "engines/mongo/MongoBSONValue.h"
#include "engines/mongo/MongoColumns.h"
#include "engines/mongo/MongoSession.h"
#include "model/engine/DatabaseError.h"
#include "platform/Log.h"

using Kind = MongoBSONValue::Kind;

namespace {

constexpr qint64 sampleSize = 50;

/// The most frequent; of equally frequent ones the first.
Kind dominantType(const QList<Kind> &kinds)
{
    const auto found = std::ranges::max_element(kinds, {}, [&kinds](Kind kind) { return kinds.count(kind); });
    return found == kinds.end() ? Kind::null : *found;
}

}

QList<ColumnDefinition> MongoSchemaSampler::inferColumns(const MongoDocuments &documents)
{
    if (documents.isEmpty())
        return { { .name = "_id", .dataType = "objectId", .isNullable = false, .isPrimaryKey = true } };

    const MongoColumns columns(documents);
    QList<QList<Kind>> kindsBesidesNull(columns.columnNames().size());
    for (const MongoBSONDocument &document : documents) {
        columns.forEachCell(document, [&kindsBesidesNull](int column, const bson_iter_t &field) {
            if (const Kind kind = MongoBSONValue::kindOf(field); kind != Kind::null)
                kindsBesidesNull[column].append(kind);
        });
    }

    QList<ColumnDefinition> definitions;
    for (int position = 0; position < kindsBesidesNull.size(); ++position) {
        const QString &name = columns.columnNames()[position];
        const QList<Kind> &kinds = kindsBesidesNull[position];
        definitions.append({ .name = name,
                             .dataType = rawValue(dominantType(kinds)),
                             .isNullable = name != "_id" && kinds.size() < documents.size(),
                             .isPrimaryKey = name == "_id",
                             .position = position });
    }
    return definitions;
}

SchemaInfo MongoSchemaSampler::fetchSchema(MongoSession &session)
{
    SchemaInfo schema;
    for (const QString &database : session.listDatabases()) {
        SchemaEntry entry { database };
        for (const auto &[name, kind] : session.listCollections(database)) {
            // A server refuses to list the indexes of a view.
            const bool isView = kind == MongoCollectionEntry::Kind::view;
            entry.tables.append({ .name = name,
                                  .schema = database,
                                  .columns = sampleColumns(session, database, name),
                                  .indexes = isView ? QList<IndexInfo>() : session.listIndexes(database, name),
                                  .kind = isView ? SchemaTableKind::view : SchemaTableKind::collection });
        }
        schema.schemas.append(std::move(entry));
    }
    return schema;
}

QList<ColumnDefinition> MongoSchemaSampler::sampleColumns(MongoSession &session, const QString &database,
                                                          const QString &collection)
{
    const std::pair key { database, collection };
    if (const auto known = m_schemaColumnsCache.constFind(key); known != m_schemaColumnsCache.cend())
        return *known;
    MongoDocuments sample;
    try {
        sample = session.find(database, { .collection = collection, .options = { .limit = sampleSize } });
    } catch (const DatabaseError &error) {
        if (error.isCancellation())
            throw;
        logInfo("MongoEngine",
                QString("MongoSchemaSampler: skipping %1/%2: %3").arg(database, collection, error.message()));
    }
    return m_schemaColumnsCache[key] = inferColumns(sample);
}
