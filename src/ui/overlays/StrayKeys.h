#pragma once

#include <chrono>

class QWidget;
class Sheet;

/// For a sheet that has just opened: a key that means what lies below moves the sheet to the QuestionBar and goes on to the
/// window, unless it would go to a shell. What is pressed within the reaction time answers no message. Who has opened the
/// sheet by their own key or click needs none.
void handOnStrayKeys(Sheet *sheet, std::chrono::milliseconds reactionTime);

/// For a message that goes by itself: the key or click that was to answer it does nothing to what lies below.
void ignoreLateAnswer(const QWidget *message, std::chrono::milliseconds reactionTime);
