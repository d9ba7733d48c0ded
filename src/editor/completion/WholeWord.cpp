#include "editor/completion/WholeWord.h"

#include "editor/completion/NewNames.h"
#include "editor/completion/CompletionNames.h"
#include "editor/highlighting/SyntaxRules.h"
#include "editor/text/ExcerptReader.h"
#include "editor/text/Words.h"

namespace {

/// Neither coloured nor offered, but lines end in them.
constexpr QStringView plainKeywords[]
    = { u"ACTION", u"CURRENT",  u"DATA",     u"DAY",       u"FILTER", u"FIRST",  u"FOLLOWING", u"FOR",
        u"HOUR",   u"INTERVAL", u"LAST",     u"LATERAL",   u"LOCKED", u"MINUTE", u"MONTH",     u"NATURAL",
        u"NO",     u"NULLS",    u"OF",       u"ONLY",      u"OVER",   u"ROW",    u"ROWS",      u"SECOND",
        u"SHARE",  u"STORED",   u"TO",       u"PRECEDING", u"USING",  u"WEEK",   u"WINDOW",    u"YEAR",
        u"ZONE",   u"UNSIGNED", u"LANGUAGE", u"OFF",       u"ANY",    u"AT",     u"LOCAL",     u"RANGE",
        u"ROLE",   u"SESSION",  u"START",    u"TEMP",      u"TYPE",   u"USER",   u"WORK" };

bool holdsWord(QStringView text, QStringView word)
{
    for (qsizetype start = -1; (start = text.indexOf(word, start + 1, Qt::CaseInsensitive)) >= 0;) {
        const qsizetype end = start + word.size();
        if (trailingWord(text.first(start)).isEmpty() && (end == text.size() || !isWordCharacter(text[end])))
            return true;
    }
    return false;
}

bool isName(QStringView word, const CompletionNames &names)
{
    const auto isCalledSo
        = [word](const CompletionNames::Column &column) { return word.compare(column.name, Qt::CaseInsensitive) == 0; };
    return names.findTable({}, word.toString()) || names.findSchema(word.toString())
        || std::ranges::any_of(names.distinctColumns, isCalledSo);
}

}

bool endsInWholeWord(const Excerpt &excerpt, EditorLanguage language, const CompletionNames &names)
{
    const QStringView word = trailingWord(excerpt.beforeCaret());
    const QStringView before = excerpt.beforeCaret().chopped(word.size());
    const bool standsAlone = !before.endsWith('.') && !before.endsWith('$');
    if (word.isEmpty())
        return standsAlone;
    if (word.front().isDigit() || wordRole(word.toString(), assumedDialect(language)) != SyntaxRole::plain)
        return true;
    if (language == EditorLanguage::sql && (isOneOfIgnoringCase(word, plainKeywords) || isName(word, names)))
        return true;
    if (language == EditorLanguage::sql && mayBeNewName(excerpt.beforeCaret()))
        return true;
    if (language == EditorLanguage::mongoShell && (before.trimmed().endsWith('{') || before.trimmed().endsWith(',')))
        return true; // the name of a field
    // An alias stands alone: behind "c." a "c" is the beginning of a column.
    return standsAlone
        && (word.size() == 1 || holdsWord(before, word)
            || holdsWord(QStringView(excerpt.text).sliced(excerpt.caret), word));
}
