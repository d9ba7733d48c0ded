#pragma once

#include "model/result/ColumnFormat.h"

#include <postgres_ext.h>

namespace PostgreSQLTypes {

enum class Decoding {
    forDisplay,
    /// For values that go back to a server: numerics and geometry stay the text that came.
    forCopying,
};

/// "unknown" for all but the common types.
QString typeName(Oid type);

ColumnFormat columnFormat(Oid type, Decoding decoding);

/// Whether the type comes from an extension or a user. The numbers of these differ from database to database.
bool isAdded(Oid type);
/// Whether a text could be a PostGIS value. Only its type can tell that it is one.
bool startsLikeGeometry(std::string_view bytes);
/// Null for all but PostGIS's types. What is not understood, such as a curve, stays the text that came.
const ColumnFormat *geometryFormat(std::string_view typeName);

}
