#pragma once

#include "drift/check/source/SourceToken.h"

namespace eloquent {

/// A method, a closure or an arrow function of PHP.
struct Function {
    /// From its first word on.
    static std::optional<Function> read(SourceTokens tokens);

    /// The name of the parameter at this place, or nothing.
    QStringView parameter(qsizetype index) const;

    SourceTokens parameters;
    SourceTokens body;
    /// Its assignments reach the variables around it.
    bool sharesVariables = false;
    size_t tokenCount = 0;
};

}
