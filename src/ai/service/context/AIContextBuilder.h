#pragma once

#include "ai/service/AIRequest.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// The texts that a request is made of.
namespace AIContextBuilder {

/// Tables and views with their columns, as far as `budget` characters last: first those that the question names, then the
/// table that is open, then those that were spoken of before, the latest first, then those that foreign keys link to the
/// first two, then the rest. What has no room for its columns is named, or at least counted.
QString schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable, const QString &question,
                      const QString &conversation, DatabaseType databaseType, qsizetype budget);

QString systemPrompt(DatabaseType databaseType, const QString &schemaContext, AIRequest::RequestType requestType);

/// With as much of the conversation's end as fits a limit.
QString userPrompt(const AIRequest &request, DatabaseType databaseType);

/// What a model is told of a database's error: no secrets, and nothing of the rows that it is about. `toldQuery` is what it
/// is told of the query.
QString errorForModel(const QString &message, const QString &toldQuery);

}
