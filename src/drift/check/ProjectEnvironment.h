#pragma once

// RAILS_ENV and its like choose a project's database. They belong to the request that has opened the project: what this
// program has inherited of them may be another project's.

#include <QProcessEnvironment>

/// What a project's own programs get: all that this program has, but of these variables the project's.
QProcessEnvironment projectEnvironment(const QProcessEnvironment &variables);

/// "RAILS_ENV=production rails db:migrate"
QString commandUnder(const QProcessEnvironment &variables, const QString &command);

/// For the shell that will run such a command: forgets what the user's start-up files have set.
QString forgettingVariables(const QString &shell);
