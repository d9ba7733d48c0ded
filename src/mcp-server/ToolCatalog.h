#pragma once

#include "platform/json/Json.h"

/// The tools as MCP lists them. Their descriptions are all that an agent knows; the arguments are checked by Brindle.
const Json &toolCatalog();
