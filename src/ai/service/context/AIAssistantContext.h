#pragma once

#include "model/SchemaInfo.h"
#include "model/connection/Connection.h"

#include <QObject>
#include <QPointer>

struct SuggestedPrompt {
    QString text;
    /// It makes no sense without the query last run.
    bool isAboutQuery = false;

    bool operator==(const SuggestedPrompt &) const = default;
};

/// A connection and its database. Several may have one name, and the user may give it another.
struct AskedConnection {
    QString id;
    QString name;

    bool operator==(const AskedConnection &other) const { return id == other.id; }
};

/// What the assistant knows of the user's work.
class AIAssistantContext final : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    bool isConnected() const { return m_isConnected; }
    /// That of the last connection while there is none.
    DatabaseType databaseType() const { return m_databaseType; }
    const QString &databaseName() const { return m_databaseName; }
    const SchemaInfo &schema() const { return m_schema; }
    /// Its name is the user's. Empty while there is none.
    const AskedConnection &connection() const { return m_connection; }
    /// Another number after each connect.
    int session() const { return m_session; }
    /// The query last run, in an SQL tab or in the chat.
    const QString &currentSQL() const { return m_currentSQL; }
    const std::optional<QString> &lastError() const { return m_lastError; }
    /// Whether the user sees that the query last run has failed: the next question is then likely to be about it.
    bool isFailureInSight() const { return m_lastError && m_ranIn && (m_ranIn == this || m_ranIn == m_tabInSight); }

    /// A connection without a name of its own is called like its database.
    void setConnected(const Connection &connection, const SchemaInfo &schema);
    void setDisconnected();
    void setSchema(const SchemaInfo &schema, const QString &database);
    /// The user has moved on, so the last error is forgotten.
    void setActiveTable(const TableInfo &table);
    void setTabInSight(const QObject *tab);
    /// When a run begins, and once more when it has failed. The chat has no tab.
    void noteRun(const QString &sql, const std::optional<QString> &error = {}, const QObject *tab = nullptr);

    QString schemaContextFor(const QString &question, const QString &conversation) const;
    /// Up to three requests that fit the moment; none without a connection.
    QList<SuggestedPrompt> suggestedPrompts() const;

signals:
    void changed();
    void runNoted(const QString &sql, const std::optional<QString> &error);

private:
    void forgetQuery();

    bool m_isConnected = false;
    DatabaseType m_databaseType = DatabaseType::postgresql;
    QString m_databaseName;
    AskedConnection m_connection;
    int m_session = 0;
    SchemaInfo m_schema;
    std::optional<TableInfo> m_activeTable;
    QString m_currentSQL;
    std::optional<QString> m_lastError;
    /// This for the chat, which is always in sight. Null once the tab is gone: another one may get its address.
    QPointer<const QObject> m_ranIn;
    /// Only compared.
    const QObject *m_tabInSight = nullptr;
    /// The last query of another connection, where it may still be running.
    QString m_forgottenSQL;
};
