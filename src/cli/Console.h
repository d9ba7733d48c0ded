#pragma once

#include <QString>

// A line is written without control characters: a project's files must not steer the terminal.

void printLine(const QString &line);
/// To standard error, and with the credentials of any URL masked.
void printFailure(const QString &text);

bool canAsk();
/// Return, "y" and "yes" agree. All else declines, the end of input too.
bool ask(const QString &question);
