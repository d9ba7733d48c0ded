#include "ai/service/context/LastQueryMentions.h"

#include "ai/service/context/Singular.h"

#include <QRegularExpression>

namespace {

/// In lower case, and "it" for "it's".
QStringList wordsIn(const QString &question)
{
    static const QRegularExpression word(R"([\w']+)", QRegularExpression::UseUnicodePropertiesOption);
    static const QRegularExpression possessive("'s?$");
    QStringList words;
    for (const auto &match : word.globalMatch(question.toLower().replace(u'’', u'\'')))
        words << match.captured().remove(possessive);
    return words;
}

/// "My last query", "the statement I ran", "what did I just run"; but "my query history" is none.
bool namesQuery(const QString &words)
{
    static const QRegularExpression name(
        R"(\b(?:my|this|that|last|previous|current)(?: \w+)? (?:query|statement|sql)\b(?! (?:history|logs?|editor|cache|tool)\b))"
        R"(|\b(?:what|query|statement)(?: (?:did|have|last))* i(?:'ve)?(?: (?:just|last))* (?:run|ran|executed?)\b)"
        R"(|\bi(?:'ve)? just (?:run|ran|executed)\b)");
    return words.contains(name);
}

/// "The query" can be one of the answer too, and "give me the query for …" wants another.
bool saysTheQuery(const QString &words)
{
    static const QRegularExpression name(
        R"(\bthe (?:query|statement)\b(?! (?:history|logs?|cache|planner|optimizer)\b))");
    static const QRegularExpression wish(
        R"(\b(?:me|what|is|need|want|write) the (?:query|statement) (?:for|to|that|which)\b)");
    return words.contains(name) && !words.contains(wish);
}

bool speaksOfTrouble(const QString &words)
{
    static const QRegularExpression trouble(R"(\b(?:fail(?:s|ed|ing)?|wrong|errors?|work|fix)\b)");
    return words.contains(trouble);
}

/// Without saying what has failed: "What's wrong?", "Does not work", "Fix the error".
bool speaksOfTroubleOnly(const QString &words)
{
    static const QRegularExpression trouble(R"(^(?:still )?(?:doesn't|does not|didn't|did not) work)"
                                            R"(|\bthe error(?! (?:rate|log|code)s?\b))"
                                            R"(|^what(?: \w+)* wrong(?: here)?$)");
    return words.contains(trouble);
}

/// Whether "this", "that" or "it" stands for something that the question does not name itself.
bool pointsBack(const QStringList &words, const std::function<bool(const QString &)> &isTable)
{
    // "This month" and "this table" are no queries, nor is "this customer" where there is such a table.
    static const QStringList things { "time",   "day",   "week",   "weekend",    "month",  "quarter",  "year",
                                      "season", "table", "column", "collection", "schema", "database", "server" };
    // "What is a view, and when do I use it?" speaks of the view.
    bool hasNamedThing = false;
    for (qsizetype index = 0; index < words.size(); ++index) {
        const QString &word = words[index];
        const QString before = words.value(index - 1), after = words.value(index + 1);
        const bool isPronoun
            = index == 0 || index + 1 == words.size() || after == "as" || after == "into" || speaksOfTrouble(after);
        // "Add a column to it"
        const bool mayBeQuery = !hasNamedThing || before == "to";
        if (word == "this" || (word == "that" && isPronoun)) {
            if (mayBeQuery && !things.contains(singular(after)) && !isTable(after))
                return true;
        } else if (word == "it") {
            // "Is it normal that …"
            const bool announces
                = before == "is" && (words.value(index + 2) == "that" || words.value(index + 2) == "to");
            if (mayBeQuery && !announces)
                return true;
        }
        hasNamedThing |= isTable(word) || word == "a" || word == "an";
    }
    return false;
}

}

bool speaksOfLastQuery(const QString &question, const SchemaInfo &schema, LastRun run)
{
    const QList<TableInfo> tables = schema.tables();
    const auto isTable = [&tables](const QString &word) {
        return std::ranges::any_of(tables,
                                   [&](const TableInfo &table) { return singular(table.name) == singular(word); });
    };
    const QStringList words = wordsIn(question);
    const QString said = words.join(' ');
    if (namesQuery(said))
        return true;
    if (run.hasFailed && speaksOfTroubleOnly(said) && std::ranges::none_of(words, isTable))
        return true;
    // Only the failed run can have failed, whatever was asked since.
    const bool mayBeMeant = run.isTheTopic || (run.hasFailed && speaksOfTrouble(said));
    return mayBeMeant && (saysTheQuery(said) || pointsBack(words, isTable) || (run.hasFailed && said == "why"));
}
