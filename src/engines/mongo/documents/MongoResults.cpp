#include "engines/mongo/documents/MongoResults.h"

#include "engines/mongo/documents/MongoBSONValue.h"
#include "engines/mongo/documents/MongoColumns.h"
#include "platform/json/JsonSyntax.h"

namespace {

/// Canonical Extended JSON writes numbers, dates and ObjectIds as objects, so they become JSON cells.
DatabaseValue distinctCell(const JsonSyntax &value)
{
    switch (value.kind) {
    case JsonSyntax::Kind::null: return {};
    case JsonSyntax::Kind::boolean: return DatabaseValue::boolean(value.token == u"true");
    case JsonSyntax::Kind::string: return DatabaseValue::text(value.string());
    default: return DatabaseValue::json(value.compactText());
    }
}

}

QueryResult makeQueryResult(const MongoDocuments &documents, double executionTime)
{
    const MongoColumns columns(documents);
    const QStringList &names = columns.columnNames();
    std::vector<std::optional<QString>> types(names.size());
    const auto rows = ResultRows::create(std::vector(names.size(), ColumnFormat::tagged));
    QList<DatabaseValue> cells(names.size());
    for (const MongoBSONDocument &document : documents) {
        cells.fill({});
        columns.forEachCell(document, [&](int column, const bson_iter_t &field) {
            MongoBSONValue value = MongoBSONValue::read(field);
            if (!types[column])
                types[column] = columnTypeName(value.kind);
            cells[column] = std::move(value.databaseValue);
        });
        rows->append(cells);
    }

    QueryResult result { {}, rows, documents.size(), executionTime, StatementType::select };
    for (int column = 0; column < names.size(); ++column)
        result.columns.append({ names[column], types[column].value_or("any"), column });
    return result;
}

QueryResult makeDistinctResult(const QString &field, const MongoBSONDocument &reply)
{
    QList<QList<DatabaseValue>> rows;
    if (const auto values = MongoBSONValue::ofField(reply, "values"); values.kind == MongoBSONValue::Kind::array) {
        const JsonSyntax array = JsonSyntax::tryParse(values.databaseValue.asText()).value_or(JsonSyntax());
        for (const JsonSyntax &value : array.children)
            rows.append({ distinctCell(value) });
    }
    return QueryResult::fromValues({ { field, "any" } }, rows);
}
