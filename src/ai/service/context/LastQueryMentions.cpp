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

bool complains(const QString &before, const QString &word, const QString &after)
{
    static const QStringList negations { "doesn't", "didn't", "don't", "not" };
    // "Which addresses are wrong?" may be one, "customers with wrong addresses" is none.
    static const QStringList followWrong { "", "with", "here", "there", "in" };
    return word == "why" || word == "fix" || (word == "error" && before == "the")
        || (word == "work" && negations.contains(before)) || (word == "wrong" && followWrong.contains(after));
}

}

bool namesLastQuery(const QString &question)
{
    static const QStringList names { "query", "statement", "sql" };
    static const QStringList owners { "my", "last", "previous", "current" };
    // "Give me the query for …" wants a new one.
    static const QStringList wishes { "for", "to", "that", "which" };
    // "My query history" is none.
    static const QStringList things { "history", "log", "logs", "editor", "cache", "language", "planner", "tool" };
    const QStringList words = wordsIn(question);
    for (qsizetype index = 0; index < words.size(); ++index) {
        const QString before = words.value(index - 1);
        if (names.contains(words[index]) && !things.contains(words.value(index + 1))
            && (owners.contains(before) || owners.contains(words.value(index - 2)) || before == "this"
                || (before == "the" && !wishes.contains(words.value(index + 1)))))
            return true;
    }
    return false;
}

bool pointsAtLastQuery(const QString &question, const SchemaInfo &schema, bool hasFailed)
{
    // "This month" and "this table" are no queries, nor is "this customer" where there is such a table.
    static const QStringList things { "time",   "day",   "week",   "weekend",    "month",  "quarter",  "year",
                                      "season", "table", "column", "collection", "schema", "database", "server" };
    const QList<TableInfo> tables = schema.tables();
    const auto isTable = [&tables](const QString &word) {
        return std::ranges::any_of(tables,
                                   [&](const TableInfo &table) { return singular(table.name) == singular(word); });
    };

    const QStringList words = wordsIn(question);
    // "What is a view, and when do I use it?" speaks of the view.
    bool hasNamedThing = false;
    for (qsizetype index = 0; index < words.size(); ++index) {
        const QString &word = words[index];
        const QString before = words.value(index - 1), after = words.value(index + 1);
        const bool isPronoun = index == 0 || index + 1 == words.size() || after == "as" || after == "into";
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
        } else if (hasFailed && complains(before, word, after)) {
            return true;
        }
        hasNamedThing |= isTable(word) || word == "a" || word == "an";
    }
    return false;
}
