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

}
