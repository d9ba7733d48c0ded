#pragma once

#include "platform/json/Json.h"

#include <variant>

struct TableRef {
    QString schema;
    QString name;

    bool operator==(const TableRef &) const = default;
};

struct MongoCollectionRef {
    QString database;
    QString name;

    bool operator==(const MongoCollectionRef &) const = default;
};

/// What a tab shows.
class TabKind {
public:
    enum class Type {
        sql,
        table,
        collection,
        mongoQuery,
        notebook,
        erd,
        schemaMap,
        drift,
        queryPlan,
        terminal,
        ormExport
    };

    TabKind() = default;
    static TabKind sql() { return TabKind(Type::sql); }
    static TabKind table(TableRef table) { return TabKind(Type::table, std::move(table)); }
    static TabKind collection(MongoCollectionRef ref) { return TabKind(Type::collection, std::move(ref)); }
    static TabKind mongoQuery() { return TabKind(Type::mongoQuery); }
    static TabKind notebook(QUuid notebookId) { return TabKind(Type::notebook, notebookId); }
    static TabKind erd() { return TabKind(Type::erd); }
    static TabKind schemaMap() { return TabKind(Type::schemaMap); }
    static TabKind drift() { return TabKind(Type::drift); }
    static TabKind queryPlan() { return TabKind(Type::queryPlan); }
    static TabKind terminal(QUuid sessionID) { return TabKind(Type::terminal, sessionID); }
    static TabKind ormExport() { return TabKind(Type::ormExport); }

    Type type() const { return m_type; }

    // The target; the type must be the right one.
    const TableRef &tableRef() const { return std::get<TableRef>(m_target); }
    const MongoCollectionRef &collectionRef() const { return std::get<MongoCollectionRef>(m_target); }
    QUuid notebookId() const { return std::get<QUuid>(m_target); }
    QUuid sessionID() const { return std::get<QUuid>(m_target); }

    QString defaultTitle() const;
    /// A connection has at most one tab of this type.
    bool isSingleton() const;
    /// A connection has at most one tab for each target.
    bool isUniquePerTarget() const;
    /// The tab comes back after a restart.
    bool isPersistable() const;

    bool operator==(const TabKind &) const = default;
    friend void from_json(const Json &json, TabKind &kind);

private:
    using Target = std::variant<std::monostate, TableRef, MongoCollectionRef, QUuid>;
    explicit TabKind(Type type, Target target = {}) : m_type(type), m_target(std::move(target)) { }

    Type m_type = Type::sql;
    Target m_target;
};

constexpr auto rawValues(TabKind::Type)
{
    return std::array { "sql",       "table", "collection", "mongoQuery", "notebook", "erd",
                        "schemaMap", "drift", "queryPlan",  "terminal",   "ormExport" };
}

void to_json(Json &json, const TabKind &kind);
