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
    /// The script loads a file of variables: ".env" for a `path` of none, perhaps several for a list. Where the file
    /// cannot be told, or whether it is loaded at all, every variable that this might change becomes unknown.
    void loadVariables(const Value &path, bool overrides, bool isCertain);

    // Both throw CannotTell past what any real configuration needs: no file may take long, or nest its objects so
    // deeply that freeing them overflows the stack.
    void countSteps(size_t steps);
    void countObject();

    const ProjectFolder &folder;
    const Language language;

private:
    void loadVariableFile(const QString &file, bool overrides, bool isCertain);

    Value m_setVariables = Value::object();
    /// One that the script has loaded, and that may be meant in place of the usual ones.
    QString m_ownVariableFile;
    size_t m_steps = 0;
};

}
