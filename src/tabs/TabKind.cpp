#include "tabs/TabKind.h"

#include "tabs/StoredCase.h"

QString TabKind::defaultTitle() const
{
    switch (m_type) {
    case Type::sql: return "Untitled";
    case Type::table: return tableRef().name;
    case Type::collection: return collectionRef().name;
    case Type::mongoQuery: return "Mongo Query";
    case Type::notebook: return "Notebook";
    case Type::erd: return "ERD";
    case Type::schemaMap: return "Schema Map";
    case Type::drift: return "Drift";
    case Type::queryPlan: return "Query Plan";
    case Type::terminal: return "Terminal";
    case Type::ormExport: return "ORM Export";
    }
    Q_UNREACHABLE();
}

bool TabKind::isSingleton() const
{
    return m_type == Type::erd || m_type == Type::schemaMap || m_type == Type::drift || m_type == Type::queryPlan
        || m_type == Type::ormExport;
}

bool TabKind::isUniquePerTarget() const
{
    return m_type == Type::table || m_type == Type::collection || m_type == Type::notebook;
}

bool TabKind::isPersistable() const { return m_type != Type::terminal && m_type != Type::ormExport; }

void to_json(Json &json, const TabKind &kind)
{
    Json content = Json::object();
    switch (kind.type()) {
    case TabKind::Type::table:
        content[StoredCase::valueKey] = { { "schema", kind.tableRef().schema }, { "name", kind.tableRef().name } };
        break;
    case TabKind::Type::collection:
        content[StoredCase::valueKey]
            = { { "database", kind.collectionRef().database }, { "name", kind.collectionRef().name } };
        break;
    case TabKind::Type::notebook: content[StoredCase::valueKey] = kind.notebookId(); break;
    case TabKind::Type::terminal: content["sessionID"] = kind.sessionID(); break;
    default: break;
    }
    json = { { rawValue(kind.type()).toStdString(), content } };
}

void from_json(const Json &json, TabKind &kind)
{
    const StoredCase stored = StoredCase::read(json, rawValues(TabKind::Type {}));
    const auto targetText
        = [&stored](const char *key) { return stored.content.at(StoredCase::valueKey).at(key).get<QString>(); };
    switch (const auto type = TabKind::Type(stored.index)) {
    case TabKind::Type::table: kind = TabKind::table({ targetText("schema"), targetText("name") }); break;
    case TabKind::Type::collection: kind = TabKind::collection({ targetText("database"), targetText("name") }); break;
    case TabKind::Type::notebook: kind = TabKind::notebook(stored.content.at(StoredCase::valueKey).get<QUuid>()); break;
    case TabKind::Type::terminal: kind = TabKind::terminal(stored.content.at("sessionID").get<QUuid>()); break;
    default: kind = TabKind(type);
    }
}
