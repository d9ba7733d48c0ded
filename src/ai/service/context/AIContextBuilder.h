#pragma once

#include "ai/service/AIRequest.h"
#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

/// The texts that a request is made of.
namespace AIContextBuilder {

/// The tables and views in at most `budget` characters: first those that the prompt names, then the table that is
/// open, then those that foreign keys link to these, then the rest.
QString schemaContext(const SchemaInfo &schema, const std::optional<TableInfo> &activeTable, const QString &prompt,
                      DatabaseType databaseType, qsizetype budget);

QString systemPrompt(DatabaseType databaseType, const QString &schemaContext, AIRequest::RequestType requestType);

/// With the last six turns of the conversation.
QString userPrompt(const AIRequest &request, DatabaseType databaseType);

}
