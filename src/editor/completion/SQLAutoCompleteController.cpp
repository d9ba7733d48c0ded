#include "editor/completion/SQLAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/SQLSuggestions.h"
#include "editor/text/ExcerptReader.h"
#include "editor/text/Words.h"

using namespace DesignTokens;

void SQLAutoCompleteController::textDidChange(const Excerpt &excerpt)
{
    // In the order of SuggestionKind.
    static const std::pair<QString, DynamicColor> marks[] = {
        { "tablecells", Color::systemBlue },
        { "list.bullet", Color::systemGreen },
        { "folder", Color::systemOrange },
        { "textformat", Color::systemPurple },
    };
    const QList<Suggestion> suggestions = sqlSuggestions(excerpt.text, excerpt.caret, m_names);
    QList<CompletionRow> rows;
    rows.reserve(suggestions.size());
    for (const Suggestion &suggestion : suggestions) {
        const auto &[symbolName, tint] = marks[size_t(suggestion.kind)];
        rows.append({ .text = suggestion.text, .symbolName = symbolName, .tint = tint, .detail = suggestion.detail });
    }
    m_list.showReplacements(rows, {}, trailingWord(excerpt.beforeCaret()).size());
}
