#pragma once

#include <QString>

/// A command of an ORM that settles differences.
struct DriftCommand {
    /// As it is run in the project's folder; empty where there is none.
    QString text;
    /// What the user must know before it runs.
    QString effect = "This may modify your database schema.";
    /// It asks questions in a terminal, or only prints what is to be done: then it is offered for copying.
    bool isForCopying = false;
};
