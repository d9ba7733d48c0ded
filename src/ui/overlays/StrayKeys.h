#pragma once

#include <chrono>
#include <functional>

class QDialog;
class QWidget;

/// For a sheet that has just opened: a key that means what lies below puts the sheet aside and goes on to the window,
/// unless it would go to a shell. What is pressed within the reaction time answers no message. Who has opened the sheet by
/// their own key or click needs none.
void handOnStrayKeys(QDialog *sheet, bool isMessage, std::chrono::milliseconds reactionTime,
                     std::function<void()> putAside);

/// For a message that goes by itself: the key or click that was to answer it does nothing to what lies below.
void ignoreLateAnswer(const QWidget *message, std::chrono::milliseconds reactionTime);
