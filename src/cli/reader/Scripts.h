#pragma once

// What a project's configuration files say, read without running them. `file` is relative to the folder.

#include "cli/reader/Value.h"

#include <optional>

class ProjectFolder;

namespace reader {

/// What the tool that runs a script has put into the environment before.
enum class Preloaded { nothing, dotEnv };

/// The default export or `module.exports` of JavaScript or TypeScript; all of a JSON file.
Value scriptValue(const ProjectFolder &folder, const QString &file, Preloaded preloaded = Preloaded::nothing);
/// The script may have loaded a file of variables.
Value variableAfterScript(const ProjectFolder &folder, const QString &file, const QString &name);
/// What the script hands to `new className(…)`; nothing when it makes none.
std::optional<Value> constructorArgument(const ProjectFolder &folder, const QString &file, const QString &className);

/// The file of a dotted Python module, if the project has it.
std::optional<QString> pythonModuleFile(const ProjectFolder &folder, const QString &module);
/// The module's names, as an object.
Value pythonNames(const ProjectFolder &folder, const QString &file);

/// YAML with insertions of Ruby. A top-level section that holds Ruby statements is left out. Throws CannotTell.
Value templatedYAML(const ProjectFolder &folder, const QString &file);
/// Under this key a map of such a file repeats the first of its members that is a map.
inline const QString firstMapKey = "<first map>";

}
