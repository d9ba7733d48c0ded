#include "cli/reader/Value.h"

namespace reader {

Value Value::object() { return { .kind = Kind::object, .members = std::make_shared<Members>() }; }

Value Value::operator[](const QString &key) const
{
    if (!members)
        return isNone() ? *this : Value { .problem = problem };
    if (const auto found = members->byKey.find(key); found != members->byKey.end())
        return found->second;
    return members->isOpen ? Value {} : none(problem);
}

void Value::set(const QString &key, Value value) const
{
    if (members)
        members->byKey[key] = std::move(value);
}

void Value::merge(const Value &other) const
{
    if (!members || members == other.members)
        return;
    if (other.isUnknown() || (other.members && other.members->isOpen))
        *members = { .isOpen = true };
    if (other.members) {
        for (const auto &[key, value] : other.members->byKey)
            set(key, value);
    }
}

}
