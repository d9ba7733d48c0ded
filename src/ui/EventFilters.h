#pragma once

class QObject;

/// The filters that see every event of the program, in the order in which they see it. One that takes an event keeps it
/// from those below.
enum class EventFilter {
    /// Takes the repetitions of a key whose work is done, so that nobody below sees a new key in them.
    heldKey,
    /// Takes the second click of a double-click where the first one was in another window.
    strayClick,
    /// Counts keys and clicks, also those that are taken below.
    cause,
    /// Takes the answer to a question that has just gone by itself.
    lateAnswer,
    /// Puts a sheet aside that has opened under the user's hands, so that the key goes where it was meant.
    lateSheet,
    /// Lets Ctrl+1 be what it is on every keyboard, before anybody looks for a command.
    digitKey,
    /// Notes where the user types, and takes a key that would run a query without its end.
    typing,
    /// Waits for a pause, in which another connection's tabs may come up.
    pause,
    /// Closes the list at a turn of the wheel, wherever that goes then.
    completionList,
    /// Takes the wheel from what slides under the pointer.
    pageWheel,
    /// Turns Shift+F10 into a request for a menu.
    menuKey,
};

/// Until it is dropped or deleted. Of several in the same place, the one that was added last comes first.
void addEventFilter(EventFilter place, QObject *filter);
/// Qt's `removeEventFilter` would be found first inside a QObject, and knows nothing of these.
void dropEventFilter(QObject *filter);
