#pragma once

#include <QStringView>

/// Whether the word with which the SQL ends may be a new name for the table or the column before it on its line.
bool isNamingAlias(QStringView textBeforeCaret);
