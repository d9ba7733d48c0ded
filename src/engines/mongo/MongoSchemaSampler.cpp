#include "engines/mongo/MongoSchemaSampler.h"

#include "engines/mongo/documents/MongoBSONValue.h"
#include "engines/mongo/documents/MongoColumns.h"
#include "engines/mongo/driver/MongoSideBySide.h"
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

/// Nothing when the server refuses. A lost connection or a stop is no refusal, and is thrown.
template <typename Ask> auto unlessRefused(const QString &subject, Ask ask) -> std::optional<decltype(ask())>
try {
    return ask();
} catch (const DatabaseError &error) {
    if (error.sqlState().isEmpty())
        throw;
    logInfo("MongoEngine", QString("MongoSchemaSampler: skipping %1: %2").arg(subject, error.message()));
    return std::nullopt;
}

std::optional<QList<MongoCollectionEntry>> collectionsOf(MongoSession &session, const QString &database)
{
    return unlessRefused(database, [&] { return session.listCollections(database); });
}

void sample(MongoSession &session, TableInfo &table, const QString &subject)
{
    const auto read = [&] { return session.find(table.schema, { table.name, "", { .limit = sampleSize } }); };
    const auto count = [&] { return session.estimateCount(table.schema, table.name); };
    const auto documents = unlessRefused(subject, read);
    table.columns = MongoSchemaSampler::inferColumns(documents.value_or(MongoDocuments()));
    if (!documents)
        return;
    table.sampledRowCount = documents->size();
    if (documents->size() < sampleSize)
        table.estimatedRowCount = documents->size();
    else if (!table.isView()) // to count a view is to run it
        table.estimatedRowCount = unlessRefused(subject, count);
}

/// Adds the indexes, and the columns unless they are known.
TableInfo described(MongoSession &session, TableInfo table)
{
    const QString subject = table.schema + '/' + table.name;
    const auto indexes = [&] { return session.listIndexes(table.schema, table.name); };
    if (table.columns.isEmpty())
        sample(session, table, subject);
    if (!table.isView())
        table.indexes = unlessRefused(subject, indexes).value_or(QList<IndexInfo>());
    return table;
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

SchemaInfo MongoSchemaSampler::fetchNames(MongoSession &session)
{
    const QStringList databases = session.listDatabases();
    const auto listings = mapSideBySide(session, databases, collectionsOf);
    SchemaInfo schema;
    for (qsizetype index = 0; index < databases.size(); ++index) {
        if (!listings[index])
            continue;
        SchemaEntry &entry = schema.schemas.emplace_back(databases[index]);
        for (const auto &[name, kind] : *listings[index]) {
            const bool isView = kind == MongoCollectionEntry::Kind::view;
            entry.tables.append({ .name = name,
                                  .schema = entry.name,
                                  .kind = isView ? SchemaTableKind::view : SchemaTableKind::collection });
        }
    }
    return schema;
}

SchemaInfo MongoSchemaSampler::fetchSchema(MongoSession &session)
{
    SchemaInfo schema = fetchNames(session);
    QList<TableInfo> tables = schema.tables();
    for (TableInfo &table : tables) {
        const TableInfo known = m_sampled.value({ table.schema, table.name });
        table.columns = known.columns;
        table.sampledRowCount = known.sampledRowCount;
        table.estimatedRowCount = known.estimatedRowCount;
    }
    for (SchemaEntry &entry : schema.schemas)
        entry.tables.clear();
    for (const TableInfo &table : mapSideBySide(session, tables, described)) {
        m_sampled[{ table.schema, table.name }] = table;
        std::ranges::find(schema.schemas, table.schema, &SchemaEntry::name)->tables.append(table);
    }
    return schema;
}
