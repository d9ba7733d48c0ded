#pragma once

#include "platform/json/Json.h"

/// The tools as MCP lists them. Their descriptions are all that an agent knows.
const Json &toolCatalog();

/// The names of the arguments that the tool takes.
QStringList toolArguments(const QString &tool);
