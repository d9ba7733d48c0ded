#pragma once

#include "ai/service/AIRequest.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// The texts that a request is made of.
namespace AIContextBuilder {

/// All tables and views by name, and with their columns what has room in some `budget` characters: first those that the
/// conversation names, then the table that is open, then those that foreign keys link to these, then the rest.
QString schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable,
                      const QString &conversation, DatabaseType databaseType, qsizetype budget);

QString systemPrompt(DatabaseType databaseType, const QString &schemaContext, AIRequest::RequestType requestType);

/// With as much of the conversation's end as fits a limit.
QString userPrompt(const AIRequest &request, DatabaseType databaseType);

/// What a model is told of a database's error: no secrets, and nothing of the rows that it is about.
QString errorForModel(const QString &message, const QString &query, DatabaseType databaseType);

/// The whole query, without its secrets: where it names one, without any string.
QString queryForModel(const QString &sql, DatabaseType databaseType);

}
