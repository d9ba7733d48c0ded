/*
 * Reads tagged cells of SQLite, but checks texts for valid UTF-8 first. A broken one is decoded as
 * data and has no verbatim form.
 */
#include "engines/sql/sqlite/SQLiteCells.h"

namespace {

// Cells of other kinds, and those without a verbatim form, stay with the tagged format.
bool isBrokenText(const std::optional<VerbatimCell> &cell)
{
    return cell && cell->kind == DatabaseValue::Kind::text && !QByteArrayView(cell->text).isValidUtf8();
}

DatabaseValue decode(std::string_view bytes)
{
    const auto cell = ColumnFormat::tagged.verbatim(bytes);
    return isBrokenText(cell) ? ColumnFormat::data.decode(cell->text) : ColumnFormat::tagged.decode(bytes);
}

std::optional<VerbatimCell> verbatim(std::string_view bytes)
{
    const auto cell = ColumnFormat::tagged.verbatim(bytes);
    return isBrokenText(cell) ? std::nullopt : cell;
}

}

constinit const ColumnFormat sqliteCellFormat { .decode = decode, .verbatim = verbatim };
