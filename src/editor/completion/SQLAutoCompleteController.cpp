#include "editor/completion/SQLAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/SQLSuggestions.h"
#include "editor/text/ExcerptReader.h"
#include "editor/text/Words.h"

using namespace DesignTokens;

/// The spelling of a name may matter to the server, that of a keyword does not.
static bool isWhole(QStringView word, const QString &text, SuggestionKind kind)
{
    return word.compare(text, kind == SuggestionKind::keyword ? Qt::CaseInsensitive : Qt::CaseSensitive) == 0;
}

bool SQLAutoCompleteController::textDidChange(const Excerpt &excerpt)
{
    // In the order of SuggestionKind.
    static const std::pair<QString, DynamicColor> marks[] = {
        { "tablecells", Color::systemBlue },
        { "list.bullet", Color::systemGreen },
        { "folder", Color::systemOrange },
        { "textformat", Color::systemPurple },
    };
    QList<Suggestion> suggestions = sqlSuggestions(excerpt.text, excerpt.caret, m_names);
    const QStringView word = trailingWord(excerpt.beforeCaret());
    // First, so that Tab does not turn a complete word into a longer one.
    std::ranges::stable_partition(suggestions,
                                  [word](const Suggestion &each) { return isWhole(word, each.name, each.kind); });
    // A name may still lack its schema or its quotes.
    if (suggestions.size() == 1 && isWhole(word, suggestions.first().text, suggestions.first().kind)) {
        m_list.dismiss();
        return true;
    }
    QList<CompletionRow> rows;
    rows.reserve(suggestions.size());
    for (const Suggestion &suggestion : suggestions) {
        const auto &[symbolName, tint] = marks[size_t(suggestion.kind)];
        rows.append({ .text = suggestion.text, .symbolName = symbolName, .tint = tint, .detail = suggestion.detail });
    }
    m_list.showReplacements(rows, {}, word.size());
    return !rows.isEmpty();
}
