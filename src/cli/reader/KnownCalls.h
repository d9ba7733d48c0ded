#pragma once

// The functions and methods that configurations commonly call, worked out without calling anything.

#include "cli/reader/Value.h"

#include <QList>

class ProjectFolder;

namespace reader {

/// "process.env" and its like.
bool namesEnvironment(const QString &dottedName);
Value variable(const QString &name, const ProjectFolder &folder);

/// A later absolute part replaces what stands before it.
Value joinedPath(const QList<Value> &parts);

// `arguments` as Scope::evaluateMembers gives them. Unknown for all that is not understood.
Value callFunction(const QString &dottedName, const Value &arguments, const ProjectFolder &folder);
Value callMethod(const Value &owner, const QString &name, const Value &arguments);

}
