#pragma once

#include "editor/completion/SchemaNames.h"

enum class SuggestionKind { table, column, schema, keyword };

struct Suggestion {
    QString text;
    SuggestionKind kind = SuggestionKind::keyword;
    QString detail;

    bool operator==(const Suggestion &) const = default;
};

/// What may replace the word before the caret, the likeliest first.
QList<Suggestion> sqlSuggestions(QStringView text, qsizetype caret, const SchemaNames &names);
