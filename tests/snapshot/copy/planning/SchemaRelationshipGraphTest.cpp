/*
 * Checks how foreign keys turn into a graph of tables: which keys become relationships, in what
 * order the tables come so that parents precede children, and which tables form cycles. The first
 * test writes table descriptions out in full. The second draws small graphs from letters, asks for
 * an order of chosen tables and for the cycles, and turns the answers back into letters to compare
 * them.
 */
#include "snapshot/copy/planning/SchemaRelationshipGraph.h"

#include "support/Testing.h"

namespace {

/// Each letter is a table, and "ab" a key from a to b.
SchemaRelationshipGraph graphOf(const QString &tables, const QStringList &keys)
{
    SchemaEntry entry { .name = "s" };
    for (const QChar name : tables) {
        TableInfo &table = entry.tables.emplaceBack(TableInfo { .name = name, .schema = "s" });
        for (const QString &key : keys) {
            // The count of keys so far becomes the key's name, so the two "ac" keys of one case
            // are separate keys "0" and "1" and not two columns of one.
            if (key[0] == name)
                table.foreignKeys.append(
                    { .name = QString::number(table.foreignKeys.size()), .referencedTable = key[1] });
        }
    }
    return SchemaRelationshipGraph({ { entry } });
}

QString letters(const QList<SnapshotTableID> &tables)
{
    QString text;
    for (const SnapshotTableID &table : tables)
        text += table.name;
    return text;
}

}

TEST(SchemaRelationshipGraph, MakesOneRelationshipOfEachKeyBetweenOrdinaryTables)
{
    const TableInfo lines {
        .name = "lines",
        .schema = "shop",
        .foreignKeys = {
            { .name = "order", .sourceColumn = "a", .referencedTable = "orders", .referencedColumn = "y", .position = 1 },
            { .name = "order", .sourceColumn = "b", .referencedTable = "orders", .referencedColumn = "x", .position = 0 },
            { .name = "repeat", .sourceColumn = "a", .referencedTable = "orders", .isInherited = true },
            { .name = "view", .sourceColumn = "c", .referencedTable = "totals" },
            { .name = "unseen", .sourceColumn = "d", .referencedSchema = "other", .referencedTable = "orders" },
        },
    };
    const TableInfo orders { .name = "orders", .schema = "shop" };
    const TableInfo totals { .name = "totals", .schema = "shop", .kind = SchemaTableKind::view };

    // Apart from the two rows named "order", no row makes a relationship: one is inherited, one
    // points at a view and one at a schema that the graph was not given.
    const SchemaRelationshipGraph graph({ { { .name = "shop", .tables = { orders, lines, totals } } } });

    EXPECT_EQ(graph.tables.values(), (QList { lines, orders }));
    ASSERT_EQ(graph.relationships.size(), 1);
    // Rows of one key are put together by position and not by their place in the list: b at 0
    // comes before a at 1, which gives "b,a" here and "x", "y" below.
    EXPECT_EQ(graph.relationships[0].id(), "shop.lines:order:b,a");
    EXPECT_EQ(graph.relationships[0].referencedColumns, (QStringList { "x", "y" }));
    EXPECT_EQ(graph.parentsByTable[snapshotTableID(lines)], graph.relationships);
    EXPECT_EQ(graph.childrenByTable[snapshotTableID(orders)], graph.relationships);
}

TEST(SchemaRelationshipGraph, OrdersParentsFirstOrNamesTheCycles)
{
    const struct {
        QString tables;
        QStringList keys;
        QString wanted;
        // Having no order differs from an empty one: no wanted tables give "", while a cycle among
        // them gives nullopt.
        std::optional<QString> order;
        QStringList cycles;
    } cases[] {
        { "", {}, "", "", {} },
        { "baZ", {}, "baZ", "Zab", {} },
        { "abcd", { "ac", "ac", "cd" }, "abcd", "bdca", {} },
        { "ab", { "aa" }, "ab", std::nullopt, { "a" } },
        { "ab", { "ab", "ba" }, "a", "a", { "ab" } },
        { "abcdefg", { "fb", "bd", "df", "ab", "dc", "ce", "ec", "eg" }, "abdf", std::nullopt, { "bdf", "ce" } },
    };
    for (const auto &[tables, keys, wanted, order, cycles] : cases) {
        SCOPED_TRACE(keys.join(' '));
        const SchemaRelationshipGraph graph = graphOf(tables, keys);
        QSet<SnapshotTableID> ids;
        for (const QChar name : wanted)
            ids.insert({ "s", name });
        // Keys that lead out of the wanted tables do not count, so "a" alone has an order although
        // a and b refer to each other. The cycles below are still those of the whole graph.
        const auto foundOrder = graph.topologicalOrder(ids);
        QStringList foundCycles;
        for (const auto &component : graph.cyclicComponents())
            foundCycles.append(letters(component));

        EXPECT_EQ(foundOrder ? std::optional(letters(*foundOrder)) : std::nullopt, order);
        EXPECT_EQ(foundCycles, cycles);
    }
}
