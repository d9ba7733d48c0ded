/*
 * Keeps the environment variables as the scripts change them, and limits the work of a whole
 * reading. What a script has set or loaded is looked up before the folder's variables. Steps,
 * objects and loaded files all draw on one budget, which is never refilled.
 */
#include "cli/reader/Reading.h"

#include "cli/Address.h"
#include "cli/ProjectFolder.h"
#include "cli/reader/KnownCalls.h"

namespace reader {

static constexpr size_t mostSteps = 1'000'000;
// An object thus costs 1,000,000 / 4,000 = 250 steps, and a file of variables 10,000.
static constexpr size_t mostObjects = 4'000;
static constexpr size_t mostVariableFiles = 100;

Value Reading::variable(const QString &name) const
{
    if (m_setVariables.members->byKey.contains(name))
        return m_setVariables[name];
    // The `reader::` is needed, since the plain name would find this member function again.
    const Value usual = reader::variable(name, folder);
    if (m_ownVariableFile.isEmpty() || usual.isNone() || folder.isInEnvironment(name))
        return usual;
    return { .problem = name + " is not in " + m_ownVariableFile };
}

void Reading::loadVariables(const Value &path, bool overrides, bool isCertain)
{
    if (path.isNone() || path.kind == Value::Kind::text)
        return loadVariableFile(path.isNone() ? ".env" : folder.relativePath(path.text), overrides, isCertain);
    const auto isText = [](const auto &item) { return item.second.kind == Value::Kind::text; };
    if (path.kind == Value::Kind::list && !path.members->isOpen && std::ranges::all_of(path.members->byKey, isText)) {
        // Goes by number, since the map sorts its keys as text and would put "10" before "2".
        for (size_t index = 0; index < path.members->byKey.size(); ++index)
            loadVariables(path[QString::number(index)], overrides, isCertain);
        return;
    }
    for (const QString &file : folder.variableFiles())
        loadVariableFile(file, overrides, false);
}

void Reading::loadVariableFile(const QString &file, bool overrides, bool isCertain)
{
    countSteps(mostSteps / mostVariableFiles);
    const QHash<QString, QString> variables = folder.variablesIn(file);
    for (const auto &[name, text] : variables.asKeyValueRange()) {
        // Without overriding, the first value stands, whether from the environment or an earlier
        // file.
        if (!overrides && (folder.isInEnvironment(name) || m_setVariables.members->byKey.contains(name)))
            continue;
        // An uncertain load changes nothing where the variable already has the same text, since
        // both outcomes agree.
        if (isCertain)
            setVariable(name, Value::ofText(text));
        else if (const Value now = variable(name); now.kind != Value::Kind::text || now.text != text)
            setVariable(name, { .problem = name + " depends on whether " + file + " is loaded" });
    }
    if (isCertain && file != ".env" && !variables.isEmpty())
        m_ownVariableFile = file;
}

void Reading::countSteps(size_t steps)
{
    if ((m_steps += steps) > mostSteps)
        throw CannotTell("its configuration is too involved to be read");
}

void Reading::countObject() { countSteps(mostSteps / mostObjects); }

}
