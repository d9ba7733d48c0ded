#pragma once

#include <optional>
#include <string>

// The form of exported JSON: every element and member on a line of its own, two blanks for each level, members sorted
// by name. All texts are UTF-8.

void appendJSONString(std::string &out, std::string_view text);

/// What stands before an element of an array, or a member of an object, at this level.
std::string jsonLineStart(int level);
std::string jsonMemberStart(std::string_view name, int level);

/// A JSON object or array in that form, its numbers digit for digit. Nothing for any other text.
std::optional<std::string> reformatJSONContainer(std::string_view text, int level);
