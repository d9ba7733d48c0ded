#pragma once

#include "cli/reader/Tokens.h"
#include "cli/reader/Value.h"

class ProjectFolder;

namespace reader {

/// What a script shares with those that it imports.
class Reading {
public:
    Reading(const ProjectFolder &folder, Language language) : folder(folder), language(language) { }

    /// What the scripts have put into the environment holds over the folder's variables.
    Value variable(const QString &name) const;
    void setVariable(const QString &name, const Value &value) { m_setVariables.set(name, value); }

    // Both throw CannotTell past what any real configuration needs: no file may take long, or nest its objects so
    // deeply that freeing them overflows the stack.
    void countSteps(size_t steps);
    void countObject();

    const ProjectFolder &folder;
    const Language language;

private:
    Value m_setVariables = Value::object();
    size_t m_steps = 0;
};

}
