#pragma once

/// Takes the schema and the name of a table or view, as literals. Each row is one or several statements, and the last of
/// them has no ";" yet.
extern const char *const postgreSQLDefinitionQuery;
