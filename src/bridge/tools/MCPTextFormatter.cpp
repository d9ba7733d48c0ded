/*
 * Turns finished results, plans, schemas, drift checks and MongoDB answers into the plain text
 * that an agent reads. The functions declared in the header keep nothing between calls; they sort
 * the data, pick the wording and leave single lines to the helpers above them. A plan goes down
 * through formatPlanNode to planHeadline, and a schema through tableBlock to columnLine. Query
 * rows and MongoDB documents can be very many, so these two are gathered in an AnswerText, which
 * has to be asked for room before every addition in the loop. When it refuses, the loop ends early
 * and the text says how much of the answer is there.
 */
#include "bridge/tools/MCPTextFormatter.h"

#include "model/engine/MemoryGuard.h"
#include "model/engine/QueryPlanReaders.h"
#include "platform/text/Characters.h"

#include <cmath>

namespace MCPTextFormatter {

namespace {

/// Of any length, as long as there is memory for it.
class AnswerText {
public:
    explicit AnswerText(QString beginning) : m_text(std::move(beginning)) { }

    void add(const QString &part) { m_text += part; }
    // Asks MemoryGuard only when the text has passed the next mark, and repeats the last answer in
    // between. The first question comes at 1,048,576 characters and is about 16 times as many
    // bytes, 16,777,216. One call moves the mark by one step, so after a very long part the
    // following calls ask again until the mark has caught up. add() checks nothing itself.
    bool hasRoom()
    {
        if (m_text.size() >= m_nextCheck) {
            // So many times is it held at once on its way to the agent, in Brindle and in brindle-mcp.
            constexpr int bytesForEachCharacter = 16;
            m_hasRoom = MemoryGuard::hasRoomFor(m_text.size() * bytesForEachCharacter);
            m_nextCheck += charactersBetweenChecks;
        }
        return m_hasRoom;
    }
    const QString &text() const { return m_text; }

private:
    static constexpr qsizetype charactersBetweenChecks = 1 << 20;

    QString m_text;
    qsizetype m_nextCheck = charactersBetweenChecks;
    bool m_hasRoom = true;
};

QString formatMetric(double number)
{
    return QString::number(number, 'f', std::trunc(number) == number && number < 1'000'000 ? 0 : 2);
}

// Builds a line such as "Outer: Seq Scan on users (u)  [cost=1234.50, rows=10, OK]". What the plan
// does not tell is left out, and so are the brackets when there is neither a cost nor a row count.
QString planHeadline(const QueryPlanNode &node)
{
    QString line = node.purpose ? *node.purpose + ": " + node.nodeType : node.nodeType;
    if (node.relation)
        line += " on " + *node.relation;
    // Both sides are optionals, so an alias without a relation is shown, while one that merely
    // repeats the relation's name is not.
    if (node.alias && node.alias != node.relation)
        line += " (" + *node.alias + ')';

    QStringList metrics;
    if (node.totalCost)
        metrics << "cost=" + formatMetric(*node.totalCost);
    if (node.planRows)
        metrics << "rows=" + QString::number(*node.planRows);
    // The bounds belong to the lower grade: a cost of exactly 10000 is still "OK", and exactly
    // 1000 is "FAST". Without a cost there is no grade.
    if (node.totalCost)
        metrics << (*node.totalCost > 10'000 ? "SLOW" : *node.totalCost > 1000 ? "OK" : "FAST");
    return metrics.isEmpty() ? line : line + "  [" + metrics.join(", ") + ']';
}

// Gives the node's headline, its details and then its children's lines, by calling itself one
// level deeper. Each level adds two spaces and the root has no arrow, so at depth 1 the headline
// begins with "  -> " and a detail with four spaces.
QStringList formatPlanNode(const QueryPlanNode &node, int depth)
{
    const QString indent(2 * depth, ' ');
    QStringList lines { indent + (depth ? "-> " : "") + planHeadline(node) };
    const auto addDetail = [&](const char *label, const std::optional<QString> &value) {
        if (value)
            lines << indent + "  " + label + ": " + *value;
    };
    addDetail("Filter", node.filter);
    addDetail("Index", node.indexName);
    addDetail("Index Cond", node.indexCond);
    addDetail("Join", node.joinType);
    addDetail("Hash Cond", node.hashCond);
    // addDetail leaves out missing values but not empty ones, so an empty list is caught here; it
    // would give a "Sort Key" with nothing after it.
    if (node.sortKey && !node.sortKey->isEmpty())
        addDetail("Sort Key", node.sortKey->join(", "));
    // Present only when the plan was measured. A time of 0.5 with 3 rows and no loop count gives
    // "Actual: time=0.50ms rows=3 loops=1".
    if (node.actualTotalTime) {
        const QString rows = node.actualRows ? QString(" rows=%1").arg(*node.actualRows) : QString();
        addDetail("Actual",
                  QString("time=%1ms%2 loops=%3")
                      .arg(formatMetric(*node.actualTotalTime), rows)
                      .arg(node.actualLoops.value_or(1)));
    }
    for (const QueryPlanNode &child : node.children)
        lines << formatPlanNode(child, depth + 1);
    return lines;
}

QString columnLine(const ColumnDefinition &column, const TableInfo &table, const QualifyingNames &names)
{
    const auto makesUnique = [&](const IndexInfo &index) { return index.makesUnique(column.name); };
    QString line = "  " + column.name + ": " + column.dataType;
    if (column.isPrimaryKey)
        line += " [PK]";
    if (!column.isNullable)
        line += " [NOT NULL]";
    if (std::ranges::any_of(table.indexes, makesUnique))
        line += " [UNIQUE]";
    if (column.defaultValue)
        line += " [DEFAULT " + *column.defaultValue + ']';
    // The search runs from the back: when several foreign keys start at this column, the last in
    // the table's list is the one shown.
    const auto lastKey = std::ranges::find(table.foreignKeys.rbegin(), table.foreignKeys.rend(), column.name,
                                           &ForeignKeyInfo::sourceColumn);
    if (lastKey != table.foreignKeys.rend())
        line += " [FK → " + names.referenced(table, *lastKey) + '.' + lastKey->referencedColumn + ']';
    return line;
}

// Takes its own copy of the table, because it puts the columns in order of their position before
// it writes them.
QString tableBlock(TableInfo table, const QString &ormNote, const QualifyingNames &names)
{
    QStringList lines { names(table) + (ormNote.isEmpty() ? "" : " (ORM: " + ormNote + ')')
                        + QString(" — %1 columns, %2 indexes").arg(table.columns.size()).arg(table.indexes.size()) };
    std::ranges::stable_sort(table.columns, {}, &ColumnDefinition::position);
    for (const ColumnDefinition &column : std::as_const(table.columns))
        lines << columnLine(column, table, names);
    const QStringList primaryKey = table.primaryKeyColumns();
    for (const IndexInfo &index : std::as_const(table.indexes)) {
        // An index over the same columns as the primary key is left out, whatever their order:
        // with a key of (a, b), an index on (b, a) is skipped, but one on (a) is listed. The count
        // in the block's first line still includes the skipped ones.
        if (!std::ranges::is_permutation(index.columns, primaryKey)) {
            // All four texts go into one arg() call, which replaces them in a single pass. With
            // chained calls, a "%1" inside an index's name would be taken for a placeholder.
            lines << QString("  [%1%2] %3 (%4)")
                         .arg(index.isUnique ? "UNIQUE " : "", index.indexType, index.name, index.coverage());
        }
    }
    return lines.join('\n');
}

// Where the object exists on one side alone, its type does not matter to the marker. The switch is
// for differences only, and a column leaves it to be told apart by its detail: "nullable" and
// "default" have markers of their own, while any other detail, or none, counts as a type mismatch.
QString driftMarker(const DriftItem &item)
{
    if (item.status != DriftStatus::different)
        return item.status == DriftStatus::missingInDB ? "[CODE_ONLY]" : "[DB_ONLY]";
    switch (item.objectType) {
    case DriftObjectType::table: return "[TABLE_MISMATCH]";
    case DriftObjectType::index: return "[INDEX_MISMATCH]";
    case DriftObjectType::foreignKey: return "[FK_MISMATCH]";
    case DriftObjectType::column: break;
    }
    if (item.detail == "nullable")
        return "[NULLABLE_MISMATCH]";
    return item.detail == "default" ? "[DEFAULT_MISMATCH]" : "[TYPE_MISMATCH]";
}

// Shows the value of the side that has the object, or nothing if that value is unknown. A
// difference always names both sides, with "?" for an unknown one, as in " (code=int,
// database=?)". There is no default case, so a new status needs its own return here.
QString driftValueSuffix(const DriftItem &item)
{
    switch (item.status) {
    case DriftStatus::missingInDB: return item.ormValue ? " (code=" + *item.ormValue + ')' : QString();
    case DriftStatus::missingInCode: return item.dbValue ? " (database=" + *item.dbValue + ')' : QString();
    case DriftStatus::different:
        return " (code=" + item.ormValue.value_or("?") + ", database=" + item.dbValue.value_or("?") + ')';
    }
}

QString prismaReportText(const PrismaDriftReport &report, const QString &schemaFilePath)
{
    QStringList lines { report.headline(), "Prisma CLI " + report.cliVersion, "Schema: " + schemaFilePath,
                        "Default PostgreSQL schema: " + report.defaultSchema,
                        QString("Scope: ") + PrismaDriftReport::scope };
    // Without SQL the report ends after its scope, with neither the notice nor the fenced block.
    if (report.sql)
        lines << "Review only — Brindle did not execute this SQL." << "```sql\n" + *report.sql + "\n```";
    return lines.join('\n');
}

}

QString formatQueryResult(const QueryResult &result, std::optional<qint64> rowLimit, qint64 highestLimit)
{
    QStringList names;
    for (const ColumnInfo &column : result.columns)
        names << column.name;
    AnswerText text(names.join(" | "));
    // The rule is as long as the header: "id | name" gets nine dashes.
    text.add('\n' + QString(characterCount(names.join(" | ")), '-') + '\n');

    // Without a limit all rows are to be shown. After the loop, `row` is below `shown` only if
    // memory ran short, and the closing note relies on that.
    const qsizetype rowCount = result.rows->count(), shown = std::min(rowCount, rowLimit.value_or(rowCount));
    qsizetype row = 0;
    for (; row < shown && text.hasRoom(); ++row) {
        QStringList cells;
        for (const DatabaseValue &value : result.rows->values(row))
            cells << (value.kind() == DatabaseValue::Kind::data ? "<binary>" : value.description());
        text.add(cells.join(" | ") + '\n');
    }

    // The time is turned from seconds into whole milliseconds and cut, not rounded: 0.0127 becomes
    // 12ms.
    const qint64 affected = result.counts().affected();
    text.add((affected == unknownRowCount ? "Changes not counted" : QString("%1 rows").arg(affected))
             + QString(" — %1ms").arg(qint64(result.executionTime * 1000)));
    if (!result.newKey.isEmpty())
        text.add(" — " + result.newKey);
    if (result.warnings.count > 0)
        text.add(" — " + result.warnings.text());
    // The order counts: a lack of memory is named first, since a higher limit would not help then.
    // A reading that fills its limit exactly, such as 100 rows at a limit of 100, is also called
    // truncated, as the count does not tell whether there were more. Without a limit the fallback
    // of rowCount + 1 makes that comparison false, so *rowLimit is read only when it is set.
    if (row < shown)
        text.add(QString(" (only the first %1 are shown: there is no memory for more)").arg(row));
    else if (result.changedRowCount && shown < rowCount) // asking again would make the change twice
        text.add(QString(" (only the first %1 are shown)").arg(row));
    else if (!result.changedRowCount && rowCount >= rowLimit.value_or(rowCount + 1))
        text.add(*rowLimit < highestLimit ? " (truncated — request higher limit with 'limit' parameter)"
                                          : " (truncated — the user allows no more rows; narrow the query)");
    return text.text();
}

QString formatPlan(const QueryPlanResult &plan, DatabaseType databaseType)
{
    if (plan.kind == QueryPlanResult::Kind::json) {
        // Every database type other than MySQL gets the PostgreSQL reader. If the reader returns
        // nothing, control falls through to the raw content below.
        const auto parse = databaseType == DatabaseType::mysql ? parseMySQLPlan : parsePostgreSQLPlan;
        if (const auto root = parse(plan.content))
            return formatPlanNode(*root, 0).join('\n');
    }
    return plan.content.isEmpty() ? "No query plan available." : plan.content;
}

QString formatSchema(QList<TableInfo> tables, const QualifyingNames &names, const QHash<QString, QString> &ormNotes)
{
    // The sort is stable, so tables of the same name in different schemas stay in the order in
    // which they came.
    std::ranges::stable_sort(tables, {}, &TableInfo::name);
    QStringList blocks;
    for (const TableInfo &table : std::as_const(tables))
        blocks << tableBlock(table, ormNotes.value(table.name), names);
    return blocks.join("\n\n");
}

// A Prisma report replaces the whole list. Otherwise the first line is one of three: the number of
// differences, "in sync" when tables were checked and none differ, or that nothing was compared.
QString formatDriftResult(const DriftResult &result)
{
    if (result.prismaReport)
        return prismaReportText(*result.prismaReport, result.schemaFilePath);
    QStringList lines { "Nothing was compared: the database has none of the tables in the code" };
    if (!result.items.isEmpty())
        lines = { QString("Drift detected: %1 differences").arg(result.items.size()) };
    else if (result.totalDBTables > 0)
        lines = { "Schema in sync — " + result.ormName
                  + QString(" matches database (%1 tables checked)").arg(result.totalDBTables) };
    for (const DriftItem &item : result.items) {
        // The number is the count of lines so far, which is right because exactly one headline
        // stands before the first item. Another line added above the loop would shift the
        // numbering.
        lines << QString::number(lines.size()) + ". " + driftMarker(item) + ' ' + item.tableName + '.' + item.objectName
                + (item.detail ? " — " + *item.detail : "") + driftValueSuffix(item);
    }
    if (const QString ofPackages = result.packagesText(); !ofPackages.isEmpty())
        lines << ofPackages;
    lines << result.notes;
    if (!result.items.isEmpty()) {
        lines << (result.resolveCommand.isForCopying ? "Migration command (copy only): " : "Suggested fix: ")
                + result.resolveCommand.text;
    }
    return lines.join('\n');
}

QString formatSearchResults(const QList<MCPSearchItem> &items)
{
    // Indexed by the value of MCPSearchItemType, so the two orders must agree. A type beyond the
    // last header makes at() throw.
    static constexpr std::array headers
        = { "## Tables", "## Columns", "## Indexes", "## Foreign Keys", "## Functions", "## Procedures" };
    // The map sorts the sections by type, whatever the order of the items; within a section they
    // stay as they came. A section gets its header with its first item, so types without a match
    // do not appear.
    QMap<MCPSearchItemType, QString> sections;
    for (const MCPSearchItem &item : items) {
        QString &section = sections[item.type];
        if (section.isEmpty())
            section = headers.at(size_t(item.type));
        section += "\n  " + item.name + " — " + item.context;
    }
    return items.isEmpty() ? "No matches found." : sections.values().join("\n\n");
}

QString formatMongoDatabases(QStringList names)
{
    names.sort();
    return names.isEmpty() ? "No databases." : names.join('\n');
}

QString formatMongoCollections(const QList<MongoCollectionEntry> &entries)
{
    QStringList lines;
    for (const MongoCollectionEntry &entry : entries)
        lines << entry.name + '\t' + rawValue(entry.kind);
    // Whole lines are compared. The tab after the name sorts before any printable character, so
    // "log" comes ahead of "log_old".
    lines.sort();
    return lines.isEmpty() ? "No collections." : lines.join('\n');
}

QString formatMongoDocuments(const MongoDocuments &documents)
{
    if (documents.isEmpty())
        return "[]";
    AnswerText text("[");
    qsizetype count = 0;
    // The comma is written before every document but the first, so the array is closed properly
    // even when memory ends the loop early. The note about missing documents comes after the
    // closing bracket.
    for (; count < documents.size() && text.hasRoom(); ++count)
        text.add((count ? ",\n  " : "\n  ") + documents[count].canonicalJSON());
    text.add("\n]");
    if (count < documents.size())
        text.add(QString("\n(only the first %1 of %2 documents are shown: there is no memory for more)")
                     .arg(count)
                     .arg(documents.size()));
    return text.text();
}

QString encodeConnections(const QList<MCPConnectionDescriptor> &connections)
{
    // In JSON a slash can stand only inside a string, and there "\/" means the same as "/". The
    // replacement over the finished text therefore changes no value: "a/b" is written as "a\/b"
    // and reads back as "a/b".
    return QString::fromUtf8(jsonBytes(connections)).replace('/', "\\/");
}

}
