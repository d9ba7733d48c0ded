#include "ai/service/context/AIAssistantContext.h"

#include "ai/service/context/AIContextBuilder.h"
#include "model/connection/ConnectionDestination.h"
#include "platform/UUID.h"

#include <QHash>

namespace {

QList<SuggestedPrompt> promptsAbout(const TableInfo &table)
{
    QList<SuggestedPrompt> prompts { { "Describe " + table.shownName() + " and its relationships" } };
    if (const auto column = std::ranges::find_if(table.columns, &ColumnDefinition::isNullable);
        column != table.columns.end())
        prompts.append({ "Find rows where " + column->name + " is NULL" });
    if (!table.foreignKeys.isEmpty())
        prompts.append({ "Join " + table.shownName() + " with " + table.foreignKeys.first().referencedTable });
    if (prompts.size() < 3)
        prompts.append({ "Count rows grouped by column" });
    return prompts;
}

/// Empty without foreign keys.
QString mostReferencedName(const QList<TableInfo> &tables)
{
    QStringList names;
    QHash<QString, int> counts;
    for (const TableInfo &table : tables) {
        for (const ForeignKeyInfo &key : table.foreignKeys) {
            if (counts[key.referencedTable]++ == 0)
                names << key.referencedTable;
        }
    }
    return names.isEmpty() ? QString() : std::ranges::max(names, {}, [&](const QString &name) { return counts[name]; });
}

const ColumnDefinition *firstColumnOfType(const TableInfo &table, std::initializer_list<QStringView> partsOfName)
{
    for (const ColumnDefinition &column : table.columns) {
        if (std::ranges::any_of(partsOfName,
                                [&](auto part) { return column.dataType.contains(part, Qt::CaseInsensitive); }))
            return &column;
    }
    return nullptr;
}

QList<SuggestedPrompt> promptsAbout(const QList<TableInfo> &tables)
{
    if (tables.isEmpty())
        return { { "Show all tables in this database" }, { "List tables with their row counts" } };
    QList<SuggestedPrompt> prompts;
    if (const QString name = mostReferencedName(tables); !name.isEmpty())
        prompts.append({ "Show recent " + name + " with related data" });
    const auto widest
        = std::ranges::max_element(tables, {}, [](const TableInfo &table) { return table.columns.size(); });
    prompts.append({ "Describe the " + widest->shownName() + " table structure" });
    const auto dated = std::ranges::find_if(
        tables, [](const TableInfo &table) { return firstColumnOfType(table, { u"timestamp", u"date" }); });
    if (const auto *time = dated == tables.end() ? nullptr : firstColumnOfType(*dated, { u"timestamp", u"datetime" }))
        prompts.append({ "Show " + dated->shownName() + " from the last 7 days by " + time->name });
    return prompts;
}

}

/// After an edit the same connection may lead to another database.
static QString identityOf(const Connection &connection)
{
    const QString gate = connection.sshConfig ? connection.sshConfig->host : QString();
    return QStringList { uuidText(connection.id), gate, addressOf(connection), connection.database }.join('\n');
}

void AIAssistantContext::setConnected(const Connection &connection, const SchemaInfo &schema)
{
    m_isConnected = true;
    ++m_session;
    m_databaseType = connection.type;
    m_connection = { identityOf(connection), connection.name.isEmpty() ? connection.database : connection.name };
    m_activeTable.reset();
    forgetQuery();
    setSchema(schema, connection.database);
}

void AIAssistantContext::setDisconnected()
{
    m_isConnected = false;
    m_connection = {};
    m_activeTable.reset();
    forgetQuery();
    setSchema({}, {});
}

void AIAssistantContext::forgetQuery()
{
    if (!m_currentSQL.isEmpty())
        m_forgottenSQL = std::exchange(m_currentSQL, {});
    m_lastError.reset();
}

void AIAssistantContext::setSchema(const SchemaInfo &schema, const QString &database)
{
    m_schema = schema;
    m_databaseName = database;
    emit changed();
}

void AIAssistantContext::setActiveTable(const TableInfo &table)
{
    m_activeTable = table;
    m_lastError.reset();
    emit changed();
}

void AIAssistantContext::setTabInSight(const QObject *tab)
{
    if (std::exchange(m_tabInSight, tab) != tab)
        emit changed();
}

void AIAssistantContext::noteRun(const QString &sql, const std::optional<QString> &error, const QObject *tab)
{
    if (!error && sql == m_forgottenSQL)
        m_forgottenSQL.clear();
    if (!error || sql != m_forgottenSQL) {
        m_currentSQL = sql;
        m_lastError = error;
        m_ranIn = tab ? tab : this;
        emit changed();
    }
    emit runNoted(sql, error);
}

QString AIAssistantContext::schemaContextFor(const QString &question, const QString &conversation) const
{
    constexpr qsizetype budget = 24000;
    return AIContextBuilder::schemaContext(m_schema, m_activeTable, question, conversation, m_databaseType, budget);
}

QList<SuggestedPrompt> AIAssistantContext::suggestedPrompts() const
{
    if (!m_isConnected)
        return {};
    if (m_lastError) {
        return { { "Fix this error", true },
                 { "Explain this error", true },
                 { "Show the correct column names", true } };
    }
    if (!QStringView(m_currentSQL).trimmed().isEmpty())
        return { { "Explain this query", true }, { "Optimize for performance", true }, { "Add pagination", true } };
    return m_activeTable ? promptsAbout(*m_activeTable) : promptsAbout(m_schema.tables());
}
