#include "snapshot/copy/privacy/RelatedColumns.h"

#include "model/sql/SQLLexer.h"
#include "model/sql/SQLNames.h"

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

QStringList columnsComputedFrom(const TableInfo &table, const ColumnDefinition &column)
{
    if (column.generation != ColumnGeneration::stored)
        return {};
    const QString clause = column.valueClause.value_or("");
    const QList<SQLToken> tokens = SQLLexer::tokenize(clause, DatabaseType::postgresql);
    QStringList names;
    // The expression stands in parentheses, and the server has quoted each name that is not in lower case.
    for (qsizetype place = 1; place + 1 < tokens.size(); ++place) {
        const SQLToken &token = tokens[place];
        if (token.depth == 0 || tokens[place - 1].isSymbol(':') || tokens[place + 1].isSymbol('('))
            continue;
        QString name = token.text.toString();
        if (token.kind == SQLToken::Kind::quotedName)
            name = withoutQuotes(token.text);
        else if (token.kind != SQLToken::Kind::word)
            continue;
        if (table.column(name) && !names.contains(name))
            names.append(name);
    }
    return names;
}
