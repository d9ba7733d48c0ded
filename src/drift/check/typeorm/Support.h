#pragma once

#include "drift/check/typeorm/DecoratedClass.h"

namespace typeorm {

/// Throws Unclear for decorators that add to the table, or decide on names, in a way that is not modelled.
void checkSupported(const Decorated &decorated);

/// The decorator around `@Column` that the project, or one of its packages, seems to have made; mostly nothing.
QString ownColumnDecorator(const Member &member, SourceTokens file);

}
