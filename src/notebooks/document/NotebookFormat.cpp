#include "notebooks/document/NotebookFormat.h"

#include "engines/mongo/documents/MongoResults.h"
#include "notebooks/document/StoredRows.h"
#include "platform/files/Files.h"
#include "platform/Log.h"

#include <QSet>

namespace {

// Each record lists its fields once, for reading and writing alike, in the order of their keys.

template <typename Record, typename Wanted>
concept Is = std::same_as<std::remove_const_t<Record>, Wanted>;

void listFields(Is<ChartConfig> auto &chart, const auto &field)
{
    field("type", chart.type);
    field("xColumn", chart.xColumn);
    field("yColumn", chart.yColumn);
}

void listFields(Is<CellResult> auto &result, const auto &field)
{
    field("changedRowCount", result.changedRowCount);
    field("columnTypes", result.columnTypes);
    field("columns", result.columns);
    field("connection", result.connection);
    field("duration", result.duration);
    field("error", result.error);
    field("executedAt", result.executedAt);
    field("firstWarning", result.firstWarning);
    field("rowCount", result.rowCount);
    field("rows", result.rows);
    field("warningCount", result.warningCount);
}

void listFields(Is<NotebookCell> auto &cell, const auto &field)
{
    field("chart", cell.chart);
    field("id", cell.id);
    field("result", cell.result);
    field("source", cell.source);
    field("sourceModifiedAt", cell.sourceModifiedAt);
    field("type", cell.type);
}

void listFields(Is<NotebookConnection> auto &connection, const auto &field)
{
    field("database", connection.database);
    field("id", connection.id);
    field("source", connection.source);
}

void listFields(Is<NotebookORM> auto &orm, const auto &field)
{
    field("schemaPath", orm.schemaPath);
    field("type", orm.type);
}

void listFields(Is<NotebookDocument> auto &document, const auto &field)
{
    field("cells", document.cells);
    field("connection", document.connection);
    field("createdAt", document.createdAt);
    field("orm", document.orm);
    field("updatedAt", document.updatedAt);
    field("version", document.version);
}

template <typename T> constexpr bool isOptional = false;
template <typename T> constexpr bool isOptional<std::optional<T>> = true;
template <typename T> constexpr bool isList = false;
template <typename T> constexpr bool isList<QList<T>> = true;
template <typename T> constexpr bool isRows = std::same_as<T, std::shared_ptr<const ResultRows>>;

/// Rows are left empty.
template <typename T> Json encode(const T &value)
{
    if constexpr (std::same_as<T, Timestamp>) {
        return notebookDateText(value);
    } else if constexpr (std::same_as<T, QString> || std::same_as<T, qint64> || HasRawValues<T>) {
        return value;
    } else if constexpr (isRows<T>) {
        return Json::array();
    } else if constexpr (isList<T>) {
        Json list = Json::array();
        for (const auto &element : value)
            list.push_back(encode(element));
        return list;
    } else {
        Json object = Json::object();
        listFields(value, [&object]<typename Field>(const char *key, const Field &field) {
            if constexpr (!isOptional<Field>)
                object[key] = encode(field);
            else if (field)
                object[key] = encode(*field);
        });
        return object;
    }
}

/// Rows are left as they are. `key` names the value in an error.
template <typename T> void decode(const Json &json, const char *key, T &value)
{
    const auto demand = [key](bool isSound) {
        if (!isSound)
            throw JsonError(QString("“%1” is missing or invalid").arg(key));
    };
    if constexpr (isOptional<T>) {
        if (!json.is_null())
            decode(json, key, value.emplace());
    } else if constexpr (std::same_as<T, qint64>) {
        demand(json.is_number_integer());
        json.get_to(value);
    } else if constexpr (std::same_as<T, QString> || HasRawValues<T>) {
        demand(json.is_string());
        json.get_to(value);
    } else if constexpr (std::same_as<T, Timestamp>) {
        const auto time = json.is_string() ? parseISO8601(json.get<QString>()) : std::nullopt;
        demand(time.has_value());
        value = *time;
    } else if constexpr (isRows<T>) {
        demand(json.is_array());
    } else if constexpr (isList<T>) {
        demand(json.is_array());
        for (const Json &element : json)
            decode(element, key, value.emplace_back());
    } else {
        demand(json.is_object());
        listFields(value, [&json](const char *fieldKey, auto &field) {
            static const Json missing;
            decode(json.contains(fieldKey) ? json[fieldKey] : missing, fieldKey, field);
        });
    }
}

/// A table does not show all of MongoDB's documents, but exports write them whole.
constexpr auto wholeRowsKey = "wholeRows";

void addWholeRows(Json &outline, const NotebookDocument &document)
{
    for (size_t index = 0; const NotebookCell &cell : document.cells) {
        if (const RowSource *source = cell.result ? cell.result->rows->source() : nullptr) {
            Json &wholeRows = outline["cells"][index]["result"][wholeRowsKey] = Json::array();
            for (qsizetype row = 0; row < cell.result->rows->count(); ++row)
                wholeRows.push_back(source->json(row));
        }
        ++index;
    }
}

/// Null when the file holds none that belong to these rows.
std::shared_ptr<const RowSource> readWholeRows(const Json &result, const QStringList &columns, qsizetype rowCount)
try {
    MongoDocuments documents;
    for (const Json &document : result.value(wholeRowsKey, Json::array()))
        documents.append(MongoBSONDocument::fromJSON(document.get<QString>(), {}));
    if (documents.isEmpty() || documents.size() != rowCount)
        return nullptr;
    const QueryResult whole = makeQueryResult(documents);
    const bool isSameTable = std::ranges::equal(whole.columns, columns, {}, &ColumnInfo::name);
    return isSameTable ? std::shared_ptr<const RowSource>(whole.rows, whole.rows->source()) : nullptr;
} catch (const std::exception &) {
    logError("Notebooks", "The stored documents of a result cannot be read");
    return nullptr;
}

NotebookDocument parseNotebook(const QByteArray &text)
{
    auto [outline, rowsByCell] = parseWithRowsApart(text);
    NotebookDocument document;
    decode(outline, "cells", document);
    QSet<QString> ids;
    for (size_t index = 0; NotebookCell & cell : document.cells) {
        if (ids.contains(cell.id))
            cell.id = NotebookCell::freshId();
        ids.insert(cell.id);
        if (cell.result) {
            const QStringList &columns = cell.result->columns;
            const auto rows = std::exchange(rowsByCell[index], {}).toResultRows(columns.size());
            rows->setSource(readWholeRows(outline["cells"][index]["result"], columns, rows->count()));
            cell.result->rows = rows;
        }
        ++index;
    }
    return document;
}

}

NotebookDocument readNotebook(const QString &path)
{
    const auto text = readFile(path);
    if (!text)
        throw FileError(QString("The file %1 does not exist.").arg(path));
    try {
        return parseNotebook(*text);
    } catch (const JsonError &error) {
        throw FileError(QString("%1 is damaged, or is not a Brindle notebook: %2.").arg(path, error.message()));
    }
}

void writeNotebook(NotebookDocument document, const QString &path)
{
    document.updatedAt = currentTimestamp();
    Json json = encode(document);
    addWholeRows(json, document);
    const QByteArray outline = jsonBytes(json, 2) + '\n';
    writeFileAtomically(path, [&](QFileDevice &file) {
        // No text can hold this, because its quotes would be escaped there.
        constexpr QByteArrayView rowsOpening = R"("rows": [)";
        qsizetype written = 0;
        for (const NotebookCell &cell : std::as_const(document.cells)) {
            if (!cell.result)
                continue;
            const qsizetype end = outline.indexOf(rowsOpening, written) + rowsOpening.size();
            file.write(outline.constData() + written, end - written);
            writeRows(*cell.result->rows, file);
            written = end;
        }
        file.write(outline.sliced(written));
    });
}
