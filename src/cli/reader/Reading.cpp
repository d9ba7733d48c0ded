#include "cli/reader/Reading.h"

#include "cli/Address.h"
#include "cli/reader/KnownCalls.h"

namespace reader {

static constexpr size_t mostSteps = 1'000'000;
static constexpr size_t mostObjects = 4'000;

Value Reading::variable(const QString &name) const
{
    return m_setVariables.members->byKey.contains(name) ? m_setVariables[name] : reader::variable(name, folder);
}

void Reading::countSteps(size_t steps)
{
    if ((m_steps += steps) > mostSteps)
        throw CannotTell("its configuration is too involved to be read");
}

void Reading::countObject() { countSteps(mostSteps / mostObjects); }

}
