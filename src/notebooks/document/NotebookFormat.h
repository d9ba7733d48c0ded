#pragma once

#include "notebooks/document/NotebookDocument.h"

// The notebook file: one JSON object with sorted keys, and one line for each row of a result.

/// Throws FileError when the file is missing, unreadable, damaged or no notebook. Of two cells with one id the later
/// gets a new one.
NotebookDocument readNotebook(const QString &path);

/// With the present time as `updatedAt`. Throws FileError, and the file then is as it was.
void writeNotebook(NotebookDocument document, const QString &path);
