#include "editor/completion/SQLSuggestions.h"

#include "editor/completion/NewNames.h"
#include "editor/text/Words.h"
#include "model/sql/SQLLexer.h"
#include "model/sql/SQLNames.h"

#include <QSet>
#include <unordered_set>

namespace {

constexpr qsizetype mostSuggestions = 20;

constexpr QStringView tableContextKeywords[] = { u"FROM", u"JOIN",  u"INTO",  u"UPDATE", u"TABLE", u"INNER",
                                                 u"LEFT", u"RIGHT", u"OUTER", u"CROSS",  u"FULL",  u"DELETE" };
constexpr QStringView columnContextKeywords[] = { u"SELECT", u"WHERE",   u"AND",  u"OR",    u"ON",   u"SET",  u"BY",
                                                  u"HAVING", u"BETWEEN", u"LIKE", u"ILIKE", u"WHEN", u"THEN", u"ELSE" };
constexpr QStringView endsOfTableList[] = { u"WHERE", u"GROUP",  u"ORDER", u"HAVING",    u"LIMIT",  u"SELECT",
                                            u"SET",   u"VALUES", u"UNION", u"INTERSECT", u"EXCEPT", u"RETURNING" };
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

using Tokens = QList<SQLToken>;

bool isName(const SQLToken &token)
{
    return token.kind == SQLToken::Kind::word || (token.kind == SQLToken::Kind::quotedName && token.isTerminated);
}

QString nameOf(const SQLToken &token)
{
    return token.kind == SQLToken::Kind::quotedName ? withoutQuotes(token.text) : token.text.toString();
}

struct MentionedTable {
    /// Null for a subquery.
    const CompletionNames::Table *table = nullptr;
    /// The word behind the table, which may also be a keyword.
    QString alias;
};

QString aliasAt(qsizetype place, const Tokens &tokens)
{
    place += place < tokens.size() && tokens[place].isWord(u"AS");
    return place < tokens.size() && isName(tokens[place]) ? nameOf(tokens[place]) : QString();
}

QList<MentionedTable> tablesNamedIn(const Tokens &tokens, const CompletionNames &names)
{
    QList<MentionedTable> found;
    /// The depths at which a list of tables goes on.
    QSet<int> lists;
    bool expectsTable = false;
    for (qsizetype place = 0; place < tokens.size(); ++place) {
        const SQLToken &token = tokens[place];
        const auto isOneOf = [&token](std::span<const QStringView> words) {
            return token.kind == SQLToken::Kind::word && isOneOfIgnoringCase(token.text, words);
        };
        if (isOneOf(tableContextKeywords)) {
            expectsTable = true;
            if (token.isAnyWord({ u"FROM", u"UPDATE" }))
                lists << token.depth;
        } else if (isOneOf(endsOfTableList) || token.isSymbol(';')) {
            expectsTable = false;
            lists.remove(token.depth);
        } else if (token.isSymbol(',')) {
            expectsTable = lists.contains(token.depth);
        } else if (token.isSymbol(')') && lists.contains(token.depth)) {
            found.append({ nullptr, aliasAt(place + 1, tokens) });
        } else if (std::exchange(expectsTable, false) && isName(token)) {
            const bool hasSchema
                = place + 2 < tokens.size() && tokens[place + 1].isSymbol('.') && isName(tokens[place + 2]);
            const QString schema = hasSchema ? nameOf(token) : QString();
            place += hasSchema ? 2 : 0;
            if (const auto *table = names.findTable(schema, nameOf(tokens[place])))
                found.append({ table, aliasAt(place + 1, tokens) });
        }
    }
    return found;
}

Tokens statementAround(const Tokens &tokens, qsizetype caret)
{
    const auto isEnd = [](const SQLToken &token) { return token.isSymbol(';'); };
    const auto atCaret = std::ranges::lower_bound(tokens, caret, {}, &SQLToken::position);
    const auto end = std::find_if(atCaret, tokens.end(), isEnd);
    const auto start = std::find_if(std::reverse_iterator(atCaret), tokens.rend(), isEnd).base();
    return { start, end };
}

/// Gathers what begins with the word, up to a limit.
class Collector {
public:
    Collector(QStringView word, qsizetype limit) : m_word(word), m_limit(limit) { }

    /// A candidate is found by its name as well as by its text.
    void add(const QString &text, SuggestionKind kind, const QString &detail, const QString &name)
    {
        if (suggestions.size() < m_limit && (begins(text) || begins(name)))
            suggestions.append({ text, kind, detail, name });
    }

    void addKeywords(const QStringList &keywords)
    {
        for (const QString &keyword : keywords)
            add(keyword, SuggestionKind::keyword, "keyword", keyword);
    }

    void addColumn(const QString &name, const QString &table, const CompletionNames &names)
    {
        if (suggestions.size() < m_limit && begins(name) && m_columnNames.insert(name.toLower()).second)
            suggestions.append({ names.written(name), SuggestionKind::column, table, name });
    }

    void addColumns(const CompletionNames::Table &table, const CompletionNames &names)
    {
        for (const ColumnDefinition &column : table.columns)
            addColumn(column.name, table.shownName(), names);
    }

    /// Those of the statement at the caret; before it names any, those of the whole text.
    void addColumnsOfTablesIn(QStringView text, qsizetype caret, const CompletionNames &names)
    {
        const Tokens tokens = SQLLexer::tokenize(text, names.dialect);
        QList<MentionedTable> tables = tablesNamedIn(statementAround(tokens, caret), names);
        if (tables.isEmpty())
            tables = tablesNamedIn(tokens, names);
        QSet<const CompletionNames::Table *> added { nullptr };
        for (const MentionedTable &mentioned : std::as_const(tables)) {
            if (!added.contains(mentioned.table)) {
                added << mentioned.table;
                addColumns(*mentioned.table, names);
            }
        }
        if (added.size() > 1)
            return;
        for (const auto &[name, table] : names.distinctColumns)
            addColumn(name, table, names);
    }

    QList<Suggestion> suggestions;

private:
    bool begins(QStringView text) const { return text.startsWith(m_word, Qt::CaseInsensitive); }

    QStringView m_word;
    qsizetype m_limit;
    std::unordered_set<QString> m_columnNames;
};

/// The names before the "." with which the text ends, and where they begin.
struct Qualifier {
    explicit Qualifier(const Tokens &tokens)
    {
        for (qsizetype dot = tokens.size() - 1; dot > 0 && tokens[dot].isSymbol('.') && isName(tokens[dot - 1]);
             dot -= 2) {
            names.prepend(nameOf(tokens[dot - 1]));
            position = tokens[dot - 1].position;
        }
    }

    QStringList names;
    qsizetype position = 0;
};

/// The table that the statement calls so; nothing when it calls none so.
std::optional<const CompletionNames::Table *> tableCalled(const QString &name, const QList<MentionedTable> &mentioned)
{
    const auto isAlias
        = [&name](const MentionedTable &each) { return each.alias.compare(name, Qt::CaseInsensitive) == 0; };
    const auto isTable = [&name](const MentionedTable &each) {
        return each.table && each.table->name.compare(name, Qt::CaseInsensitive) == 0;
    };
    auto found = std::ranges::find_if(mentioned, isAlias);
    if (found == mentioned.end())
        found = std::ranges::find_if(mentioned, isTable);
    return found == mentioned.end() ? std::nullopt : std::optional(found->table);
}

QList<Suggestion> membersOf(const Qualifier &qualifier, QStringView word, QStringView text,
                            const CompletionNames &names)
{
    Collector found(word, std::numeric_limits<qsizetype>::max());
    const QString &last = qualifier.names.last();
    const auto addColumnsOf = [&](const CompletionNames::Table *table) {
        if (table)
            found.addColumns(*table, names);
    };
    if (qualifier.names.size() > 1) {
        addColumnsOf(names.findTable(qualifier.names.at(qualifier.names.size() - 2), last));
        return found.suggestions;
    }
    if (contextAfter(text.first(qualifier.position)) != CompletionContext::tables) {
        const Tokens statement = statementAround(SQLLexer::tokenize(text, names.dialect), qualifier.position);
        if (const auto table = tableCalled(last, tablesNamedIn(statement, names))) {
            addColumnsOf(*table);
            return found.suggestions;
        }
    }
    if (const auto schema = names.findSchema(last)) {
        for (const auto &[sql, name] : names.tablesBySchema.value(*schema))
            found.add(sql, SuggestionKind::table, *schema, name);
    }
    if (found.suggestions.isEmpty())
        addColumnsOf(names.findTable({}, last));
    return found.suggestions;
}

/// Where an alias may stand, a word is taken for one if it is short, follows AS or shortens the name before it.
QList<Suggestion> keywordsInPlaceOfAlias(QStringView before, QStringView word)
{
    const QStringView last = trailingWord(before.trimmed());
    if (word.size() < 3 || last.compare(u"AS", Qt::CaseInsensitive) == 0 || last.startsWith(word, Qt::CaseInsensitive))
        return {};
    Collector found(word, mostSuggestions);
    found.addKeywords(keywordsAfterTableOrValue);
    return found.suggestions;
}

}

QList<Suggestion> sqlSuggestions(QStringView text, qsizetype caret, const CompletionNames &names)
{
    const QStringView word = trailingWord(text.first(caret));
    const QStringView before = text.first(caret - word.size());
    if (before.endsWith('.')) {
        if (const Qualifier qualifier(SQLLexer::tokenize(before, names.dialect)); !qualifier.names.isEmpty())
            return membersOf(qualifier, word, text, names);
    }
    if (word.isEmpty())
        return {};
    if (isNamingAlias(text.first(caret)))
        return keywordsInPlaceOfAlias(before, word);

    Collector found(word, mostSuggestions);
    if (followsValue(text.first(caret))) {
        found.addKeywords(sqlKeywords);
        return found.suggestions;
    }
    const CompletionContext context = contextAfter(before);
    if (context == CompletionContext::columns)
        found.addColumnsOfTablesIn(text, caret, names);
    for (const auto &[sql, name] : names.tableSpellings)
        found.add(sql, SuggestionKind::table, "table", name);
    if (context == CompletionContext::tables) {
        for (const QString &schema : names.tablesBySchema.keys())
            found.add(names.written(schema), SuggestionKind::schema, "schema", schema);
    }
    if (context == CompletionContext::general)
        found.addColumnsOfTablesIn(text, caret, names);
    found.addKeywords(sqlKeywords);
    return found.suggestions;
}
