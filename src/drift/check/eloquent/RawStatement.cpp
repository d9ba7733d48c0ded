#include "drift/check/eloquent/RawStatement.h"

#include "drift/check/eloquent/Evaluator.h"
#include "model/sql/SQLLexer.h"

namespace eloquent {

namespace {

class Statement {
public:
    explicit Statement(const QList<SQLToken> &tokens) : m_tokens(tokens) { }

    /// Whether this word comes next, which it then passes.
    bool take(std::initializer_list<QStringView> words)
    {
        const bool isNext = m_place < m_tokens.size() && m_tokens[m_place].isAnyWord(words);
        m_place += isNext;
        return isNext;
    }

    /// Without quotes and schema. Nothing for an unknown one.
    std::optional<QString> takeName()
    {
        while (take({ u"IF", u"NOT", u"EXISTS", u"ONLY", u"CONCURRENTLY" })) { }
        std::optional<QString> name;
        bool isKnown = true;
        for (; m_place < m_tokens.size(); ++m_place) {
            const SQLToken &token = m_tokens[m_place];
            const bool isNamePart
                = token.kind == SQLToken::Kind::word || token.kind == SQLToken::Kind::quotedName || token.isSymbol('.');
            if (!isNamePart || (name && token.position > m_tokens[m_place - 1].end()))
                break;
            isKnown = isKnown && !token.text.contains(Evaluator::gap);
            name = unquoted(token);
        }
        return isKnown ? name : std::nullopt;
    }

    /// All names and words from here on.
    QStringList takeRest()
    {
        QStringList names;
        for (; m_place < m_tokens.size(); ++m_place)
            names << unquoted(m_tokens[m_place]);
        return names;
    }

private:
    static QString unquoted(const SQLToken &token)
    {
        const bool isQuoted = token.kind == SQLToken::Kind::quotedName && token.text.size() > 1;
        return (isQuoted ? token.text.sliced(1).chopped(1) : token.text).toString();
    }

    const QList<SQLToken> &m_tokens;
    qsizetype m_place = 0;
};

void alterTable(Statement &statement, SchemaDraft &schema, const QString &reason)
{
    const auto name = statement.takeName();
    const QStringList rest = statement.takeRest();
    const auto says = [&rest](const QString &word) { return rest.contains(word, Qt::CaseInsensitive); };
    const bool isCheck = says("CONSTRAINT") && (says("CHECK") || rest.last().endsWith(u"_check"));
    // What is only added leaves the columns that it names as they were, but for those of a primary key.
    const bool changes = says("DROP") || says("MODIFY") || says("CHANGE") || says("ALTER") || says("RENAME")
        || (says("ADD") && says("PRIMARY")) || rest.value(0).contains(Evaluator::gap);
    if ((!changes && !says("ADD")) || isCheck)
        return;
    if (!name) {
        schema.concedeAll(reason);
        if (!changes)
            return;
        for (auto &[each, table] : schema.tables)
            schema.forget(table, rest);
        return;
    }
    TableInfo *table = schema.table(*name);
    if (!table)
        return schema.concede(*name, reason);
    if (rest.size() == 3 && says("RENAME") && says("TO")) {
        if (!rest.last().contains(Evaluator::gap))
            return schema.renameTable(*name, rest.last());
        schema.createUnnamed(reason);
        return schema.dropTable(*name);
    }
    schema.concede(*name, reason);
    if (!changes)
        return;
    if (rest.join(' ').contains(Evaluator::gap) && !says("ADD"))
        *table = { .name = table->name, .schema = table->schema };
    else
        schema.forget(*table, rest);
}

}

void applyStatement(const QString &sql, SchemaDraft &schema, const QString &reason)
{
    for (const QList<SQLToken> &tokens : SQLLexer::statements(sql, schema.dialect)) {
        Statement statement(tokens);
        if (tokens.first().text.startsWith(Evaluator::gap)) {
            // Often a file full of statements.
            schema.concedeAll(reason);
            schema.createUnnamed(reason);
        } else if (statement.take({ u"ALTER" })) {
            if (statement.take({ u"TABLE" }))
                alterTable(statement, schema, reason);
        } else if (statement.take({ u"CREATE" })) {
            while (statement.take({ u"UNIQUE", u"FULLTEXT", u"SPATIAL", u"TEMPORARY", u"UNLOGGED" })) { }
            if (statement.take({ u"TABLE" })) {
                const auto name = statement.takeName();
                if (!name)
                    schema.createUnnamed(reason);
                else if (!schema.table(*name))
                    schema.disown(*name, reason);
            } else if (statement.take({ u"INDEX" })) {
                if (!statement.take({ u"ON" })) {
                    statement.takeName();
                    statement.take({ u"ON" });
                }
                if (const auto name = statement.takeName())
                    schema.concede(*name, reason);
                else
                    schema.concedeAll(reason);
            }
        } else if (statement.take({ u"DROP" })) {
            if (statement.take({ u"TABLE" })) {
                if (const auto name = statement.takeName())
                    schema.dropTable(*name);
                else
                    schema.doubtAll(reason);
            } else if (statement.take({ u"INDEX" })) {
                const auto name = statement.takeName();
                for (auto &[each, table] : schema.tables) {
                    table.indexes.removeIf([&](const IndexInfo &index) { return !name || index.name == *name; });
                }
            }
        } else if (statement.take({ u"RENAME" }) && statement.take({ u"TABLE" })) {
            const auto from = statement.takeName();
            const auto to = statement.take({ u"TO" }) ? statement.takeName() : std::nullopt;
            if (from && to) {
                schema.renameTable(*from, *to);
            } else {
                schema.doubtAll(reason);
                schema.createUnnamed(reason);
            }
        }
    }
}

}
