#pragma once

#include "tablemode/paging/TableQuery.h"

// Where an order takes more than an index, the server sorts the whole table for each page. But an index tells how far the
// page reaches, and without the rows behind it there is little left to sort.

/// Reads the value that the first sorted column has in the last row of the page. Empty where that does not help.
QString pageReachSQL(const TableQuery &query, const PaginationState &pagination);

/// Without the rows behind that value. Those before it, and those that tie with it, stay.
TableQuery withinReach(TableQuery query, const DatabaseValue &lastValue);
