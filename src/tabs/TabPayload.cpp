#include "tabs/TabPayload.h"

#include "tabs/StoredCase.h"

#include <utility>

namespace {

/// In the order of TabPayload's cases.
constexpr std::array caseNames { "sql", "table", "collection", "mongoQuery", "notebook",
                                 "erd", "drift", "queryPlan",  "terminal",   "ormExport" };
static_assert(caseNames.size() == std::variant_size_v<TabPayload>);

/// The library would also take a fraction or a truth value for an integer.
qint64 wholeNumber(const Json &json)
{
    if (!json.is_number_integer())
        throw JsonError("Expected a whole number");
    return json.get<qint64>();
}

Json recordJson(const SQLPayload &sql)
{
    Json json { { "sqlText", sql.sqlText }, { "cursorOffset", sql.cursorOffset }, { "scrollY", sql.scrollY } };
    if (sql.hasRun)
        json["hasRun"] = true;
    return json;
}

void readRecord(const Json &json, SQLPayload &sql)
{
    json.at("sqlText").get_to(sql.sqlText);
    sql.cursorOffset = wholeNumber(json.at("cursorOffset"));
    json.at("scrollY").get_to(sql.scrollY);
    sql.hasRun = optionalField<bool>(json, "hasRun").value_or(false);
}

Json recordJson(const TablePayload &table)
{
    Json json { { "filters", table.filters }, { "scrollY", table.scrollY } };
    setOptionalField(json, "sortColumn", table.sortColumn);
    setOptionalField(json, "sortOrder", table.sortOrder);
    setOptionalField(json, "pageSize", table.pageSize);
    setOptionalField(json, "initialFilter", table.initialFilter);
    return json;
}

void readRecord(const Json &json, TablePayload &table)
{
    json.at("filters").get_to(table.filters);
    json.at("scrollY").get_to(table.scrollY);
    table.sortColumn = optionalField<QString>(json, "sortColumn");
    table.sortOrder = optionalField<SortOrder>(json, "sortOrder");
    if (const auto pageSize = optionalField<Json>(json, "pageSize"))
        table.pageSize = wholeNumber(*pageSize);
    table.initialFilter = optionalField<QString>(json, "initialFilter");
}

Json recordJson(const MongoQueryPayload &query)
{
    Json json { { "text", query.text },
                { "cursorOffset", query.cursorOffset },
                { "scrollY", query.scrollY },
                { "currentDatabase", query.currentDatabase } };
    if (query.hasRun)
        json["hasRun"] = true;
    return json;
}

void readRecord(const Json &json, MongoQueryPayload &query)
{
    json.at("text").get_to(query.text);
    query.cursorOffset = wholeNumber(json.at("cursorOffset"));
    json.at("scrollY").get_to(query.scrollY);
    json.at("currentDatabase").get_to(query.currentDatabase);
    query.hasRun = optionalField<bool>(json, "hasRun").value_or(false);
}

Json recordJson(const NotebookPayload &notebook)
{
    Json json { { "notebookId", notebook.notebookId } };
    setOptionalField(json, "filePath", notebook.filePath);
    return json;
}

void readRecord(const Json &json, NotebookPayload &notebook)
{
    json.at("notebookId").get_to(notebook.notebookId);
    notebook.filePath = optionalField<QString>(json, "filePath");
}

Json recordJson(const QueryPlanPayload &plan)
{
    Json json = Json::object();
    setOptionalField(json, "sourceSQL", plan.sourceSQL);
    return json;
}

void readRecord(const Json &json, QueryPlanPayload &plan)
{
    if (!json.is_object())
        throw JsonError("Expected an object");
    plan.sourceSQL = optionalField<QString>(json, "sourceSQL");
}

Json recordJson(const ORMExportPayload &orm)
{
    Json json { { "mode", orm.mode }, { "ormName", orm.ormName }, { "schemaScope", orm.schemaScope } };
    setOptionalField(json, "projectRootPath", orm.projectRootPath);
    setOptionalField(json, "outputFilePath", orm.outputFilePath);
    return json;
}

void readRecord(const Json &json, ORMExportPayload &orm)
{
    json.at("mode").get_to(orm.mode);
    json.at("ormName").get_to(orm.ormName);
    json.at("schemaScope").get_to(orm.schemaScope);
    orm.projectRootPath = optionalField<QString>(json, "projectRootPath");
    orm.outputFilePath = optionalField<QString>(json, "outputFilePath");
}

template <size_t... indices> TabPayload blankPayload(size_t index, std::index_sequence<indices...>)
{
    return std::array { TabPayload(std::in_place_index<indices>)... }.at(index);
}

}

TabPayload defaultPayload(const TabKind &kind)
{
    switch (kind.type()) {
    case TabKind::Type::sql: return SQLPayload {};
    case TabKind::Type::table: return TablePayload {};
    case TabKind::Type::collection: return CollectionPayload {};
    case TabKind::Type::mongoQuery: return MongoQueryPayload {};
    case TabKind::Type::notebook: return NotebookPayload { kind.notebookId() };
    case TabKind::Type::erd:
    case TabKind::Type::schemaMap: return ERDPayload {};
    case TabKind::Type::drift: return DriftPayload {};
    case TabKind::Type::queryPlan: return QueryPlanPayload {};
    case TabKind::Type::terminal: return TerminalPayload {};
    case TabKind::Type::ormExport: return ORMExportPayload {};
    }
    Q_UNREACHABLE();
}

void to_json(Json &json, const TabPayload &payload)
{
    Json content = Json::object();
    const auto write = [&content]<typename Record>(const Record &record) {
        if constexpr (!std::is_empty_v<Record>)
            content[StoredCase::valueKey] = recordJson(record);
    };
    std::visit(write, payload);
    json = { { caseNames.at(payload.index()), std::move(content) } };
}

void from_json(const Json &json, TabPayload &payload)
{
    const StoredCase stored = StoredCase::read(json, caseNames);
    const auto read = [&stored]<typename Record>(Record &record) {
        if constexpr (!std::is_empty_v<Record>)
            readRecord(stored.content.at(StoredCase::valueKey), record);
    };
    payload = blankPayload(stored.index, std::make_index_sequence<caseNames.size()>());
    std::visit(read, payload);
}
