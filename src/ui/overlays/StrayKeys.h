#pragma once

#include <chrono>

class Sheet;

/// For a sheet that has just opened, perhaps under the user's hands: a key that means what lies below moves the sheet to
/// the QuestionBar and goes on to the window, unless it would go to a shell. What is pressed within the reaction time
/// answers no message.
void handOnStrayKeys(Sheet *sheet, std::chrono::milliseconds reactionTime);
