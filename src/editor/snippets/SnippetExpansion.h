#pragma once

#include "model/store/Snippet.h"

#include <QHash>
#include <QStringList>

/// The variables of a snippet that need an answer, each once, in the order in which they first occur.
QStringList snippetVariables(const Snippet &snippet);

struct SnippetValue {
    /// As SQL takes it: "sales.orders".
    QString sql;
    /// Goes between quotes that the snippet has itself.
    QString name;
    /// Of a table.
    QString schema;
};

/// `values` go by the name of their variable. Table, schema and database without a value become empty.
Snippet::Expansion expandSnippet(Snippet snippet, const QHash<QString, SnippetValue> &values);
