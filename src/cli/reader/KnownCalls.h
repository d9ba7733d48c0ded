#pragma once

// The functions and methods that configurations commonly call, worked out without calling anything.

#include "cli/reader/Reading.h"

#include <QList>

namespace reader {

/// "process.env" and its like.
bool namesEnvironment(const QString &dottedName);
Value variable(const QString &name, const ProjectFolder &folder);

/// For the ways of asking that fail, or turn to a default that is declared elsewhere, when a variable is not set.
Value required(const Value &variable);
Value asNumber(const Value &value);

/// A later absolute part replaces what stands before it.
Value joinedPath(const QList<Value> &parts);

// `arguments` as Scope::evaluateMembers gives them. Unknown for all that is not understood.
Value callFunction(const QString &dottedName, const Value &arguments, const Reading &reading);
Value callMethod(const Value &owner, const QString &name, const Value &arguments);

}
