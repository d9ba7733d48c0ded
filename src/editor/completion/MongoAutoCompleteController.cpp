#include "editor/completion/MongoAutoCompleteController.h"

#include "editor/completion/CompletionList.h"
#include "editor/completion/MongoCompletion.h"
#include "editor/text/ExcerptReader.h"

void MongoAutoCompleteController::textDidChange(const Excerpt &excerpt)
{
    // In the order of MongoCompletionKind.
    static const QString glyphs[] = { "K", "ƒ", "↳", "▸", "?", "▦" };
    QList<CompletionRow> rows;
    for (const MongoCompletion &completion : mongoCompletions(excerpt.beforeCaret(), availableCollections)) {
        rows.append({ .text = completion.token,
                      .glyph = glyphs[size_t(completion.kind)],
                      .summary = completion.summaryFor(capabilities),
                      .isDimmed = !completion.isSupportedBy(capabilities) });
    }
    m_list.showReplacements(rows, { .rowHeight = 36 }, mongoWordAtEnd(excerpt.beforeCaret()).size());
}
