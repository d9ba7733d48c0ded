#include "editor/completion/MongoAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/MongoCompletion.h"
#include "editor/text/ExcerptReader.h"
#include "platform/text/FullNameFirst.h"

void MongoAutoCompleteController::textDidChange(const Excerpt &excerpt)
{
    // In the order of MongoCompletionKind.
    static const QString glyphs[] = { "K", "ƒ", "↳", "▸", "?", "▦" };
    const QStringView word = mongoWordAtEnd(excerpt.beforeCaret());
    QList<MongoCompletion> completions = mongoCompletions(excerpt.beforeCaret(), availableCollections);
    putFullNameFirst(completions, word.toString(), &MongoCompletion::token);
    QList<CompletionRow> rows;
    for (const MongoCompletion &completion : std::as_const(completions)) {
        rows.append({ .text = completion.token,
                      .glyph = glyphs[size_t(completion.kind)],
                      .summary = completion.summaryFor(capabilities),
                      .isDimmed = !completion.isSupportedBy(capabilities) });
    }
    m_list.showReplacements(rows, { .rowHeight = 36 }, word.size());
}
