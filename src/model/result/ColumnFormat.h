#pragma once

#include "model/result/DatabaseValue.h"
#include "model/result/PostGISGeometry.h"

#include <string_view>

/// A cell whose stored bytes already are its `description`, in UTF-8 as the server sent it (so perhaps invalid).
struct VerbatimCell {
    DatabaseValue::Kind kind;
    std::string_view text;
};

/// How the stored bytes of a column's cells are read. None of the functions sees a NULL.
struct ColumnFormat {
    DatabaseValue (*decode)(std::string_view bytes);
    /// The short cut of painting, searching, sorting and exporting; where it is missing or gives nothing, they decode.
    std::optional<VerbatimCell> (*verbatim)(std::string_view bytes) = nullptr;
    /// For columns that may hold PostGIS values.
    std::optional<PostGISGeometry> (*geometry)(std::string_view bytes) = nullptr;
    /// For texts that do not sort as they read, such as "$1,000.00" and "10 days": a number that sorts as they should.
    std::optional<double> (*magnitude)(std::string_view bytes) = nullptr;
    /// For columns of bytes, whose cells are given as `text` where they happen to read as one.
    bool showsBytesAsText = false;

    // UTF-8 text of that kind.
    static const ColumnFormat text, json, uuid, array;
    /// Decimal digits; `decimal` where they do not fit 64 bits.
    static const ColumnFormat integer;
    /// Decimal floating point; `text` where it is none.
    static const ColumnFormat double_;
    /// NUMERIC and DECIMAL: `decimal`, but `text` for "NaN" and the infinities.
    static const ColumnFormat exactNumber;
    /// Raw bytes.
    static const ColumnFormat data;
    /// For columns whose cells differ in kind (SQLite, MongoDB, results made in memory): see appendTagged.
    static const ColumnFormat tagged;
};

/// Adds a cell of the format `tagged` to `bytes`. A NULL has no bytes and does not go through here.
void appendTagged(std::string &bytes, const DatabaseValue &value);
/// The same without the way over a QString, for the kinds text, decimal, json, uuid and array (UTF-8) and for data.
void appendTagged(std::string &bytes, DatabaseValue::Kind kind, std::string_view payload);

/// Invalid UTF-8 becomes replacement characters; a leading byte order mark stays.
QString fromUtf8(std::string_view bytes);
