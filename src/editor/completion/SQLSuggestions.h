#pragma once

#include "editor/completion/CompletionNames.h"

enum class SuggestionKind { table, column, schema, keyword };

struct Suggestion {
    QString text;
    SuggestionKind kind = SuggestionKind::keyword;
    QString detail;
    /// What is typed of it: "orders" for "sales.orders". It may be empty.
    QString name;

    bool operator==(const Suggestion &) const = default;
};

/// What may replace the word before the caret, the likeliest first.
QList<Suggestion> sqlSuggestions(QStringView text, qsizetype caret, const CompletionNames &names);
