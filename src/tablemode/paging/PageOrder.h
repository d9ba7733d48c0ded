#pragma once

#include "tablemode/paging/TableQuery.h"

/// " ORDER BY …", which leaves no two rows tied: they would come in another order for each page, so that some show twice
/// and others never. By the key; else by where the rows lie, where the server tells it; else by all columns. Empty for
/// rows that have neither a sort nor a key: in any order each page would read the whole table.
QString pageOrder(const TableQuery &query);

/// Whether the server has to sort the whole table for that, even if there is an index of the first sorted column.
bool takesMoreThanAnIndex(const TableQuery &query);
