#pragma once

#include "model/result/ColumnFormat.h"

/// `ColumnFormat::tagged`, but a text that is not UTF-8 reads as `data`. SQLite stores any bytes as a text, and with
/// replacement characters they would be another value.
extern const ColumnFormat sqliteCellFormat;
