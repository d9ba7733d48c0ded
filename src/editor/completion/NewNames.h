#pragma once

#include <QStringView>

/// Whether the word with which the SQL ends may be a new name for the table or the column before it on its line.
bool isNamingAlias(QStringView textBeforeCaret);

/// Whether the word with which the SQL ends stands where a keyword goes on: at the beginning of a statement, or behind a
/// table or a value.
bool expectsKeyword(QStringView textBeforeCaret);

/// Whether the word with which the SQL ends stands behind a value in a condition or an order, where no name can stand.
bool followsValue(QStringView textBeforeCaret);

/// Whether the word with which the SQL ends may be one that the statement brings into being, alias or not: the name of
/// a new table or column, say. No list can know it. That goes for what is dropped too, which a script may have made
/// itself, and where a wrong guess costs a table.
bool mayBeNewName(QStringView textBeforeCaret);
