#pragma once

#include "drift/check/source/SourceToken.h"

#include <functional>

/// The value of a key in the objects of a TypeScript, JavaScript or JSON file; the outermost one where there are
/// several. For `{ key }` it is that word. Empty when no object has the key. `isForeign` is asked of each group, with the
/// tokens before it: then nothing in it counts.
SourceTokens configOption(SourceTokens file, QStringView key,
                          const std::function<bool(SourceTokens upToGroup)> &isForeign = {});
