#include "tabs/StoredCase.h"

#include <algorithm>

StoredCase StoredCase::read(const Json &json, std::span<const char *const> caseNames)
{
    const auto isPresent = [&json](const char *name) { return json.contains(name); };
    if (std::ranges::count_if(caseNames, isPresent) != 1)
        throw JsonError("Invalid number of keys found, expected one.");
    const auto name = std::ranges::find_if(caseNames, isPresent);
    const Json &content = json.at(*name);
    if (!content.is_object())
        throw JsonError(QString("The value of \"%1\" is not an object").arg(*name));
    return { size_t(name - caseNames.begin()), content };
}
