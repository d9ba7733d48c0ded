#pragma once

#include "drift/check/source/SourceToken.h"

/// The value of a key in the objects of a TypeScript, JavaScript or JSON file; the outermost one where there are
/// several. For `{ key }` it is that word. Empty when no object has the key.
SourceTokens configOption(SourceTokens file, QStringView key);
