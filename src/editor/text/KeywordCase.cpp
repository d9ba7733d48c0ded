/*
 * Recognises keywords at the end of a text and writes them in upper case throughout a statement.
 * withUpperCaseKeywords first converts them wherever they stand and then copies the verbatim
 * ranges back from the source. This works because one character replaces one, so both strings
 * share their positions.
 */
#include "editor/text/KeywordCase.h"

#include "editor/text/VerbatimText.h"
#include "editor/text/Words.h"

// Words missing here, such as COUNT, keep the case they were typed in.
static constexpr QStringView formattedKeywords[]
    = { u"SELECT", u"FROM",  u"WHERE",    u"AND",    u"OR",      u"JOIN",  u"LEFT",   u"RIGHT",  u"INNER", u"OUTER",
        u"ON",     u"GROUP", u"BY",       u"ORDER",  u"HAVING",  u"LIMIT", u"OFFSET", u"INSERT", u"INTO",  u"VALUES",
        u"UPDATE", u"SET",   u"DELETE",   u"CREATE", u"TABLE",   u"ALTER", u"DROP",   u"INDEX",  u"VIEW",  u"AS",
        u"IN",     u"NOT",   u"NULL",     u"IS",     u"BETWEEN", u"LIKE",  u"EXISTS", u"CASE",   u"WHEN",  u"THEN",
        u"ELSE",   u"END",   u"DISTINCT", u"UNION",  u"ALL",     u"WITH" };

bool endsWithKeyword(QStringView text)
{
    const QStringView word = trailingWord(text);
    const QStringView before = text.chopped(word.size());
    return !before.endsWith('.') && !before.endsWith('$') && isOneOfIgnoringCase(word, formattedKeywords);
}

QString withUpperCaseKeywords(const QString &sql, std::optional<DatabaseType> dialect)
{
    QString formatted = sql;
    for (qsizetype end = 1; end <= sql.size(); ++end) {
        const QStringView head = QStringView(sql).first(end);
        // Only whole words count: the IN of INTO is passed over because a T follows.
        const bool endsWord = end == sql.size() || !(isWordCharacter(sql[end]) || sql[end] == '$');
        if (endsWord && endsWithKeyword(head)) {
            const QStringView word = trailingWord(head);
            std::ranges::transform(word, formatted.begin() + end - word.size(), [](QChar c) { return c.toUpper(); });
        }
    }
    for (const DatabaseType reader : { DatabaseType::postgresql, DatabaseType::mysql, DatabaseType::sqlite }) {
        // Without a dialect, value_or gives the reader itself, so all three take their turn.
        if (reader != dialect.value_or(reader))
            continue;
        // "select 'from' from t" has become "SELECT 'FROM' FROM t"; copying 7 to 13 back makes it
        // "SELECT 'from' FROM t".
        for (const TextRange &range : verbatimRanges(sql, reader))
            std::copy(sql.begin() + range.start, sql.begin() + range.end, formatted.begin() + range.start);
    }
    return formatted;
}
