#include "editor/completion/SQLAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/NewNames.h"
#include "editor/completion/SQLSuggestions.h"
#include "editor/text/ExcerptReader.h"
#include "editor/text/Words.h"

using namespace DesignTokens;

/// The spelling of a name may matter to the server, that of a keyword does not.
static bool isWhole(QStringView word, const QString &text, SuggestionKind kind)
{
    return word.compare(text, kind == SuggestionKind::keyword ? Qt::CaseInsensitive : Qt::CaseSensitive) == 0;
}

static bool expectsTable(QStringView before)
{
    constexpr QStringView keywords[] = { u"FROM", u"JOIN", u"INTO" };
    return isOneOfIgnoringCase(trailingWord(before.trimmed()), keywords);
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
    const bool isAtKeyword = expectsKeyword(excerpt.beforeCaret());
    const bool isAtTable = expectsTable(excerpt.beforeCaret().chopped(word.size()));
    // First, so that Tab turns no complete word into a longer one, and no name into a keyword.
    for (const auto spelling : { Qt::CaseSensitive, Qt::CaseInsensitive }) {
        std::ranges::stable_partition(suggestions, [=](const Suggestion &each) {
            const bool isMisplaced = each.kind == SuggestionKind::keyword ? isAtTable : isAtKeyword;
            return !isMisplaced && word.compare(each.name, spelling) == 0;
        });
    }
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
