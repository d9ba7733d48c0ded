#include "snapshot/copy/privacy/RelatedColumns.h"

#include "model/sql/SQLLexer.h"
#include "model/sql/SQLNames.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships)
{
    QList<RelatedColumns> pairs;
    for (const SnapshotRelationship &key : relationships) {
        const qsizetype count = std::min(key.sourceColumns.size(), key.referencedColumns.size());
        for (qsizetype place = 0; place < count; ++place)
            pairs.push_back(
                { { key.source, key.sourceColumns[place] }, { key.referenced, key.referencedColumns[place] } });
    }
    return pairs;
}

QList<RelatedColumns> relatedColumns(const QList<SnapshotRelationship> &relationships,
                                     const QSet<SnapshotTableID> &tables)
{
    QList<RelatedColumns> pairs = relatedColumns(relationships);
    pairs.removeIf([&tables](const RelatedColumns &pair) {
        return !tables.contains(pair.source.table) || !tables.contains(pair.referenced.table);
    });
    return pairs;
}

QSet<SnapshotColumnID> withRelated(QSet<SnapshotColumnID> columns, const QList<RelatedColumns> &pairs)
{
    for (qsizetype known = -1; std::exchange(known, columns.size()) < columns.size();) {
        for (const auto &[source, referenced] : pairs) {
            if (columns.contains(source) || columns.contains(referenced))
                columns << source << referenced;
        }
    }
    return columns;
}

/// Of a column, a function or a type; the server has quoted each that is not in lower case.
static QString nameIn(const SQLToken &token)
{
    if (token.kind == SQLToken::Kind::quotedName)
        return withoutQuotes(token.text);
    return token.kind == SQLToken::Kind::word ? token.text.toString() : QString();
}

/// Whether the name at this place is that of a column. An expression stands in parentheses, so it is never at an end.
static bool isColumnAt(const QList<SQLToken> &tokens, qsizetype place)
{
    return tokens[place].depth > 0 && !tokens[place - 1].isSymbol(':') && !tokens[place + 1].isSymbol('(');
}

QStringList columnsComputedFrom(const TableInfo &table, const ColumnDefinition &column)
{
    if (column.generation != ColumnGeneration::stored)
        return {};
    const QString clause = column.valueClause.value_or("");
    const QList<SQLToken> tokens = SQLLexer::tokenize(clause, DatabaseType::postgresql);
    QStringList names;
    for (qsizetype place = 1; place + 1 < tokens.size(); ++place) {
        const QString name = nameIn(tokens[place]);
        if (isColumnAt(tokens, place) && table.column(name) && !names.contains(name))
            names.append(name);
    }
    return names;
}

/// Of '{f,m}', as in `sex = ANY ('{f,m}')`. Any other text is one.
static QStringList elementsOf(const QString &text)
{
    return text.startsWith('{') && text.endsWith('}') ? text.sliced(1).chopped(1).split(',') : QStringList(text);
}

QStringList textsComparedWith(const ColumnDefinition &column, const QStringList &columns, const QString &check)
{
    const QList<SQLToken> tokens = SQLLexer::tokenize(check, DatabaseType::postgresql);
    QStringList texts;
    // What a check holds a text against as a number is its length.
    const bool isText = SnapshotColumnType(column).family == SnapshotColumnType::text;
    QString compared = column.name; // a domain's check names none
    for (qsizetype place = 1; place + 1 < tokens.size(); ++place) {
        const SQLToken &token = tokens[place];
        if (const QString name = nameIn(token); columns.contains(name) && isColumnAt(tokens, place))
            compared = name;
        else if (compared == column.name && token.kind == SQLToken::Kind::string)
            texts.append(elementsOf(withoutQuotes(token.text)));
        else if (compared == column.name && token.kind == SQLToken::Kind::number && !isText)
            texts.append(token.text.toString());
    }
    texts.removeDuplicates();
    return texts;
}
