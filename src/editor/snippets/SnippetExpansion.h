#pragma once

#include "model/store/Snippet.h"

#include <QHash>
#include <QStringList>

/// The variables of a snippet that need an answer, each once, in the order in which they first occur.
QStringList snippetVariables(const Snippet &snippet);

/// `values` go by the name of their variable. Table, schema and database without a value become empty.
Snippet::Expansion expandSnippet(Snippet snippet, const QHash<QString, QString> &values);
