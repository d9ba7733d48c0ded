#pragma once

#include "tablemode/paging/TableQuery.h"

// Where an order takes more than an index, the server sorts the whole table for each page. These leave it less to sort. As
// long as their pages are full, they are those of the whole table.

/// Without the rows that hold NULL in the first sorted column: an index has them first, and the user last. Empty where that
/// does not help.
std::optional<TableQuery> withoutNull(const TableQuery &query);

/// For a query `withoutNull`: reads the value that the first sorted column has in the last row of the page. Empty where
/// that does not help.
QString pageReachSQL(const TableQuery &query, const PaginationState &pagination);

/// Without the rows behind that value. Those before it, and those that tie with it, stay.
TableQuery withinReach(TableQuery query, const DatabaseValue &lastValue);
