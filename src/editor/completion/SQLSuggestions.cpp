#include "editor/completion/SQLSuggestions.h"

#include "editor/completion/NewNames.h"
#include "editor/text/Words.h"

#include <unordered_set>

namespace {

constexpr qsizetype mostSuggestions = 20;

constexpr QStringView tableContextKeywords[] = { u"FROM", u"JOIN",  u"INTO",  u"UPDATE", u"TABLE", u"INNER",
                                                 u"LEFT", u"RIGHT", u"OUTER", u"CROSS",  u"FULL",  u"DELETE" };
constexpr QStringView columnContextKeywords[] = { u"SELECT", u"WHERE",   u"AND",  u"OR",    u"ON",   u"SET",  u"BY",
                                                  u"HAVING", u"BETWEEN", u"LIKE", u"ILIKE", u"WHEN", u"THEN", u"ELSE" };
/// In the order in which they are offered.
const QStringList sqlKeywords { "SELECT",      "FROM",   "WHERE",  "AND",        "OR",        "NOT",       "IN",
                                "EXISTS",      "JOIN",   "LEFT",   "RIGHT",      "INNER",     "OUTER",     "CROSS",
                                "FULL",        "ON",     "AS",     "IS",         "NULL",      "BETWEEN",   "LIKE",
                                "ILIKE",       "INSERT", "INTO",   "VALUES",     "UPDATE",    "SET",       "DELETE",
                                "CREATE",      "ALTER",  "DROP",   "TABLE",      "INDEX",     "VIEW",      "GROUP",
                                "BY",          "ORDER",  "ASC",    "DESC",       "HAVING",    "LIMIT",     "OFFSET",
                                "DISTINCT",    "ALL",    "UNION",  "INTERSECT",  "EXCEPT",    "CASE",      "WHEN",
                                "THEN",        "ELSE",   "END",    "WITH",       "RECURSIVE", "RETURNING", "COUNT",
                                "SUM",         "AVG",    "MIN",    "MAX",        "COALESCE",  "NULLIF",    "CAST",
                                "EXTRACT",     "TRUE",   "FALSE",  "DEFAULT",    "PRIMARY",   "KEY",       "FOREIGN",
                                "REFERENCES",  "UNIQUE", "CHECK",  "CONSTRAINT", "BEGIN",     "COMMIT",    "ROLLBACK",
                                "TRANSACTION", "GRANT",  "REVOKE", "TRIGGER",    "FUNCTION",  "PROCEDURE" };
const QStringList keywordsAfterTableOrValue { "FROM",   "WHERE", "JOIN",      "LEFT",   "RIGHT",    "INNER",
                                              "CROSS",  "FULL",  "GROUP",     "ORDER",  "HAVING",   "LIMIT",
                                              "OFFSET", "UNION", "INTERSECT", "EXCEPT", "RETURNING" };

enum class CompletionContext { tables, columns, general };

CompletionContext contextAfterKeyword(QStringView word)
{
    if (isOneOfIgnoringCase(word, tableContextKeywords))
        return CompletionContext::tables;
    return isOneOfIgnoringCase(word, columnContextKeywords) ? CompletionContext::columns : CompletionContext::general;
}

/// An item of a list has the context of the keyword that began the list, on the same level of parentheses.
CompletionContext contextOfList(QStringView text)
{
    for (int depth = 0; !text.isEmpty();) {
        const QStringView word = trailingWord(text);
        if (const auto context = contextAfterKeyword(word); depth == 0 && context != CompletionContext::general)
            return context;
        depth += (text.back() == ')') - (text.back() == '(');
        text.chop(std::max<qsizetype>(word.size(), 1));
    }
    return CompletionContext::general;
}

CompletionContext contextAfter(QStringView text)
{
    text = text.trimmed();
    return text.endsWith(',') ? contextOfList(text) : contextAfterKeyword(trailingToken(text));
}

/// Takes the first token off the text; it is empty at the end.
QStringView takeToken(QStringView &text)
{
    const auto isSeparator = [](QChar c) { return c.isSpace() || c == ',' || c == '(' || c == ')' || c == ';'; };
    const auto isQuote = [](QChar c) { return c == '"' || c == '\'' || c == '`'; };
    const auto start = std::find_if_not(text.begin(), text.end(), isSeparator);
    auto end = std::find_if(start, text.end(), [&](QChar c) { return isSeparator(c) || isQuote(c); });
    if (start != text.end() && isQuote(*start)) {
        end = std::find(start + 1, text.end(), *start);
        end += end != text.end();
    }
    text = QStringView(end, text.end());
    return { start, end };
}

QStringList tablesNamedIn(QStringView text, const SchemaNames &names)
{
    QStringList tables;
    bool followsKeyword = false;
    for (QStringView token = takeToken(text); !token.isEmpty(); token = takeToken(text)) {
        const bool isKeyword = isOneOfIgnoringCase(token, tableContextKeywords);
        if (followsKeyword && !isKeyword) {
            if (const auto table = names.findTable(token))
                tables << *table;
        }
        followsKeyword = isKeyword;
    }
    tables.removeDuplicates();
    return tables;
}

QStringView statementAround(QStringView text, qsizetype caret)
{
    const qsizetype end = text.indexOf(';', caret);
    return text.first(end < 0 ? text.size() : end).sliced(text.first(caret).lastIndexOf(';') + 1);
}

std::optional<QString> tableWithAlias(QStringView alias, QStringView statement, const SchemaNames &names)
{
    QStringView previous;
    for (QStringView token = takeToken(statement); !token.isEmpty(); token = takeToken(statement)) {
        if (token.compare(alias, Qt::CaseInsensitive) == 0) {
            if (const auto table = names.findTable(previous.toString().remove('"').remove('`')))
                return table;
        }
        if (token.compare(u"AS", Qt::CaseInsensitive) != 0)
            previous = token;
    }
    return std::nullopt;
}

/// Gathers what begins with the word, up to a limit.
class Collector {
public:
    Collector(QStringView word, qsizetype limit) : m_word(word), m_limit(limit) { }

    void addAll(const QStringList &texts, SuggestionKind kind, const QString &detail)
    {
        for (const QString &text : texts) {
            if (accepts(text))
                suggestions.append({ text, kind, detail });
        }
    }

    void addColumns(const QString &table, const QList<ColumnDefinition> &columns)
    {
        for (const ColumnDefinition &column : columns)
            addColumn(column.name, table);
    }

    void addColumnsOfTablesIn(QStringView text, const SchemaNames &names)
    {
        const QStringList named = tablesNamedIn(text, names);
        for (const QString &table : named)
            addColumns(table, names.columnsByTable.value(table));
        if (!named.isEmpty())
            return;
        for (const auto &[name, table] : names.distinctColumns)
            addColumn(name, table);
    }

    QList<Suggestion> suggestions;

private:
    bool accepts(QStringView text) const
    {
        return suggestions.size() < m_limit && text.startsWith(m_word, Qt::CaseInsensitive);
    }

    void addColumn(const QString &name, const QString &table)
    {
        if (accepts(name) && m_columnNames.insert(name.toLower()).second)
            suggestions.append({ name, SuggestionKind::column, table });
    }

    QStringView m_word;
    qsizetype m_limit;
    std::unordered_set<QString> m_columnNames;
};

QList<Suggestion> membersOf(QStringView qualifier, QStringView word, QStringView statement, const SchemaNames &names)
{
    Collector found(word, std::numeric_limits<qsizetype>::max());
    if (const auto schema = names.findSchema(qualifier))
        found.addAll(names.tablesBySchema.value(*schema), SuggestionKind::table, *schema);
    std::optional<QString> table = names.findTable(qualifier);
    if (!table)
        table = tableWithAlias(qualifier, statement, names);
    if (table && found.suggestions.isEmpty())
        found.addColumns(*table, names.columnsByTable.value(*table));
    return found.suggestions;
}

/// Where an alias may stand, a word is taken for one if it is short, follows AS or shortens the name before it.
QList<Suggestion> keywordsInPlaceOfAlias(QStringView before, QStringView word)
{
    const QStringView last = trailingWord(before.trimmed());
    if (word.size() < 3 || last.compare(u"AS", Qt::CaseInsensitive) == 0 || last.startsWith(word, Qt::CaseInsensitive))
        return {};
    Collector found(word, mostSuggestions);
    found.addAll(keywordsAfterTableOrValue, SuggestionKind::keyword, "keyword");
    return found.suggestions;
}

}

QList<Suggestion> sqlSuggestions(QStringView text, qsizetype caret, const SchemaNames &names)
{
    const QStringView word = trailingWord(text.first(caret));
    const QStringView before = text.first(caret - word.size());
    if (before.endsWith('.')) {
        if (const QStringView qualifier = trailingToken(before.chopped(1).trimmed()); !qualifier.isEmpty())
            return membersOf(qualifier, word, statementAround(text, caret), names);
    }
    if (word.isEmpty())
        return {};
    if (isNamingAlias(text.first(caret)))
        return keywordsInPlaceOfAlias(before, word);

    Collector found(word, mostSuggestions);
    if (followsValue(text.first(caret))) {
        found.addAll(sqlKeywords, SuggestionKind::keyword, "keyword");
        return found.suggestions;
    }
    const CompletionContext context = contextAfter(before);
    if (context == CompletionContext::columns)
        found.addColumnsOfTablesIn(text, names);
    found.addAll(names.plainAndQualifiedTables, SuggestionKind::table, "table");
    if (context == CompletionContext::tables)
        found.addAll(names.tablesBySchema.keys(), SuggestionKind::schema, "schema");
    if (context == CompletionContext::general)
        found.addColumnsOfTablesIn(text, names);
    found.addAll(sqlKeywords, SuggestionKind::keyword, "keyword");
    return found.suggestions;
}
