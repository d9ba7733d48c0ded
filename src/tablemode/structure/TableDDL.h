#pragma once

#include "model/SchemaInfo.h"

/// An outline of the table or view in SQL, to be read rather than run: it is made from the description alone, is the
/// same for every kind of server, and quotes no names.
QString ddlText(const TableInfo &table);
