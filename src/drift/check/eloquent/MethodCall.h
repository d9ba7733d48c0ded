#pragma once

#include "drift/check/source/SourceToken.h"

namespace eloquent {

struct MethodCall {
    /// In lower case: PHP does not tell `dateTime` from `datetime`.
    QString name;
    SourceArguments arguments;
    QStringView text;
};

/// `->string('title')->nullable()`
struct CallChain {
    /// Reads the calls that follow one another from the first token on, which is a "->" or a "::".
    explicit CallChain(SourceTokens tokens);

    const MethodCall &head() const { return calls.first(); }
    /// The last one of this name behind the head; null when there is none.
    const MethodCall *modifier(QStringView name) const;
    /// For switches such as `nullable()`; `nullable(false)` is off.
    std::optional<bool> flag(QStringView name) const;

    QList<MethodCall> calls;
    size_t tokenCount = 0;
};

}
