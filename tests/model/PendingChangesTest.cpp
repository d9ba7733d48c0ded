#include "model/editing/PendingChanges.h"

#include "support/Testing.h"

#include <cmath>

namespace {

using Value = DatabaseValue;

TableInfo people(const QStringList &key = { "id" }, SchemaTableKind kind = SchemaTableKind::table)
{
    TableInfo table { .name = "people", .schema = "s", .kind = kind };
    for (const char *name : { "id", "name", "tenant" })
        table.columns.append({ .name = name, .isPrimaryKey = key.contains(name) });
    return table;
}

/// Rows 0 to 4 have the ids 10 to 14; row 5 has none. The column "tenant" is not loaded.
PendingChanges changesOf(const TableInfo &table, DatabaseType type = DatabaseType::sqlite, bool allowsWrites = true)
{
    QList<QList<Value>> rows;
    for (int id = 10; id < 15; ++id)
        rows.append({ Value::integer(id), Value::text("loaded") });
    rows.append({ Value::null(), Value::text("loaded") });
    return { table, QueryResult::fromValues({ { "id" }, { "name" } }, rows), type, allowsWrites };
}

QStringList statementsOf(const PendingChanges &changes)
{
    QStringList texts;
    for (const TransactionStatement &statement : changes.buildStatements()) {
        const bool isInsertion = statement.sql.startsWith("INSERT");
        EXPECT_EQ(statement.expectedRowCount, isInsertion ? std::nullopt : std::optional<qint64>(1));
        texts.append(statement.sql);
    }
    return texts;
}

}

TEST(PendingChanges, BecomeDeletionsThenUpdatesThenInsertions)
{
    PendingChanges changes = changesOf(people());
    changes.setValue(changes.addRow().value(), 1, Value::text("new"));
    changes.setValue(changes.addRow().value(), 1, Value::null());
    changes.addRow();
    changes.setValue(3, 1, Value::null());
    changes.setValue(1, 1, Value::text("O'Brien"));
    changes.setValue(1, 0, Value::integer(99));
    changes.deleteRows({ 0, 4 });

    EXPECT_EQ(changes.changeCount(), 8);
    EXPECT_THAT(statementsOf(changes),
                testing::ElementsAre(R"(DELETE FROM "s"."people" WHERE "id" = 14)",
                                     R"(DELETE FROM "s"."people" WHERE "id" = 10)",
                                     R"(UPDATE "s"."people" SET "id" = 99, "name" = 'O''Brien' WHERE "id" = 11)",
                                     R"(UPDATE "s"."people" SET "name" = NULL WHERE "id" = 13)",
                                     R"(INSERT INTO "s"."people" ("name") VALUES ('new'))",
                                     R"(INSERT INTO "s"."people" ("name") VALUES (NULL))",
                                     R"(INSERT INTO "s"."people" DEFAULT VALUES)"));
    changes.clear();
    EXPECT_EQ(changes.changeCount(), 0);
}

TEST(PendingChanges, EditsThatAreTakenBackLeaveNothing)
{
    PendingChanges changes = changesOf(people());
    for (const int row : { 0, 1 })
        changes.setValue(row, 1, Value::text("edited"));
    EXPECT_TRUE(changes.isCellModified(0, 1));
    EXPECT_FALSE(changes.isCellModified(0, 0));
    EXPECT_EQ(changes.value(0, 1), Value::text("edited"));

    changes.setValue(0, 1, Value::text("loaded"));
    changes.deleteRows({ 1 });
    EXPECT_FALSE(changes.setValue(1, 1, Value::text("too late")));
    EXPECT_EQ(changes.value(1, 1), Value::text("loaded"));
    changes.undeleteRow(1);
    EXPECT_THAT(statementsOf(changes), testing::IsEmpty());
}

TEST(PendingChanges, AddedRowsGoAtOnceWhileTheyAreEmptyAndKeepWhatWasTyped)
{
    PendingChanges changes = changesOf(people());
    for (const int id : { 0, 7, 0, 9 }) {
        const qsizetype row = changes.addRow().value();
        if (id > 0)
            changes.setValue(row, 0, Value::integer(id));
    }
    changes.deleteRows({ 6, 8, 6 });
    EXPECT_EQ(changes.value(6, 0), Value::integer(7));
    EXPECT_EQ(changes.value(7, 0), Value::integer(9));
    EXPECT_EQ(changes.value(7, 1), Value::null());
    EXPECT_EQ(changes.value(8, 0), std::nullopt);
    EXPECT_EQ(changes.value(0, 2), std::nullopt);

    changes.addRow();
    changes.deleteRows({ 6, 7 });
    changes.deleteRows({ 8 });
    EXPECT_EQ(changes.changeCount(), 2);
    EXPECT_THAT(statementsOf(changes), testing::IsEmpty());
    changes.undeleteRow(7);
    changes.send();
    EXPECT_EQ(changes.placeOnceSaved(7), 6);
    changes.noteSaved();
    EXPECT_EQ(changes.rowCount(), 7);
    EXPECT_EQ(changes.value(6, 0), Value::integer(9));
}

TEST(PendingChanges, WhatIsEnteredDuringACommitStaysPendingHoweverThatEnds)
{
    const auto changedWhileSent = [] {
        PendingChanges changes = changesOf(people());
        changes.deleteRows({ 0 });
        changes.setValue(1, 1, Value::text("sent"));
        changes.setValue(2, 1, Value::text("sent"));
        changes.setValue(changes.addRow().value(), 0, Value::integer(20));
        changes.setValue(changes.addRow().value(), 0, Value::integer(21));
        changes.send();
        changes.setValue(2, 1, Value::text("loaded"));
        changes.setValue(3, 1, Value::text("later"));
        changes.setValue(6, 1, Value::text("later"));
        changes.deleteRows({ 7 });
        changes.undeleteRow(0);
        changes.setValue(changes.addRow().value(), 0, Value::integer(30));
        return changes;
    };
    PendingChanges changes = changedWhileSent();
    EXPECT_EQ(changes.placeOnceSaved(3), 2);
    changes.noteSaved();
    EXPECT_EQ(changes.value(0, 1), Value::text("sent"));
    EXPECT_FALSE(changes.isCellModified(0, 1));
    EXPECT_THAT(statementsOf(changes),
                testing::ElementsAre(R"(DELETE FROM "s"."people" WHERE "id" = 21)",
                                     R"(UPDATE "s"."people" SET "name" = 'loaded' WHERE "id" = 12)",
                                     R"(UPDATE "s"."people" SET "name" = 'later' WHERE "id" = 13)",
                                     R"(UPDATE "s"."people" SET "name" = 'later' WHERE "id" = 20)",
                                     R"(INSERT INTO "s"."people" ("id") VALUES (30))"));

    changes = changedWhileSent();
    changes.noteRefused();
    EXPECT_THAT(statementsOf(changes),
                testing::ElementsAre(R"(DELETE FROM "s"."people" WHERE "id" = 10)",
                                     R"(UPDATE "s"."people" SET "name" = 'sent' WHERE "id" = 11)",
                                     R"(UPDATE "s"."people" SET "name" = 'later' WHERE "id" = 13)",
                                     R"(INSERT INTO "s"."people" ("id", "name") VALUES (20, 'later'))",
                                     R"(INSERT INTO "s"."people" ("id") VALUES (30))"));
}

TEST(PendingChanges, WhatTheTableDoesNotHoldStaysPendingAfterACommitThatWasSavedInPart)
{
    PendingChanges changes = changesOf(people());
    changes.deleteRows({ 0, 1 });
    for (const int row : { 2, 3 })
        changes.setValue(row, 1, Value::text("sent"));
    for (const int id : { 20, 21 })
        changes.setValue(changes.addRow().value(), 0, Value::integer(id));
    changes.setValue(changes.addRow().value(), 1, Value::text("without a key"));
    changes.send();
    changes.setValue(3, 1, Value::text("later"));
    changes.setValue(7, 1, Value::text("later"));

    const auto now = QueryResult::fromValues({ { "id" }, { "name" } },
                                             { { Value::integer(11), Value::text("loaded") },
                                               { Value::integer(12), Value::text("sent") },
                                               { Value::integer(13), Value::text("loaded") },
                                               { Value::integer(21), Value::null() } });
    const PendingChanges::Outcome outcome = changes.outcome(now);
    const auto rowsOf = [](const QList<PendingChanges::SentRow> &rows) {
        QList<qsizetype> numbers;
        for (const auto &each : rows)
            numbers.append(each.row);
        return numbers;
    };
    EXPECT_THAT(rowsOf(outcome.saved), testing::UnorderedElementsAre(0, 2, 7));
    EXPECT_THAT(rowsOf(outcome.unsaved), testing::UnorderedElementsAre(1, 3, 6));
    EXPECT_THAT(rowsOf(outcome.unknown), testing::ElementsAre(8));

    changes.noteUnsaved(outcome.unsaved + outcome.unknown);
    EXPECT_EQ(changes.placeOnceSaved(7), 5);
    EXPECT_EQ(changes.placeOnceSaved(6), 6);
    changes.noteSaved();
    EXPECT_EQ(changes.value(5, 0), Value::integer(21));
    EXPECT_THAT(statementsOf(changes),
                testing::ElementsAre(R"(DELETE FROM "s"."people" WHERE "id" = 11)",
                                     R"(UPDATE "s"."people" SET "name" = 'later' WHERE "id" = 13)",
                                     R"(UPDATE "s"."people" SET "name" = 'later' WHERE "id" = 21)",
                                     R"(INSERT INTO "s"."people" ("id") VALUES (20))",
                                     R"(INSERT INTO "s"."people" ("name") VALUES ('without a key'))"));
}

TEST(PendingChanges, RowsThatCannotBeFoundAgainOrWrittenAreRefusedWithAReason)
{
    struct Case {
        PendingChanges changes;
        qsizetype row;
        const char *reason;
        bool canAdd;
    };
    for (auto [changes, row, reason, canAdd] : std::initializer_list<Case> {
             { changesOf(people({})), 0, "no primary key", true },
             { changesOf(people({ "id", "tenant" })), 0, "Not all columns", true },
             { changesOf(people()), 5, "NULL", true },
             { changesOf(people()), 6, "not loaded", true },
             { changesOf(people({ "id" }, SchemaTableKind::view)), 0, "view", false },
             { changesOf(people(), DatabaseType::sqlite, false), 0, "read-only", false },
         }) {
        SCOPED_TRACE(reason);
        EXPECT_TRUE(changes.whyNotEditable(row).value_or("").contains(reason));
        EXPECT_FALSE(changes.setValue(row, 1, Value::text("edited")));
        changes.deleteRows({ row });
        EXPECT_EQ(changes.changeCount(), 0);
        EXPECT_EQ(changes.addRow().has_value(), canAdd);
    }
}

TEST(PendingChanges, OneEditThatCannotBeWrittenRefusesAll)
{
    PendingChanges changes = changesOf(people(), DatabaseType::mysql);
    changes.deleteRows({ 0 });
    changes.setValue(1, 1, Value::double_(INFINITY));
    EXPECT_EQ(failureOf([&] { changes.buildStatements(); }), "MySQL cannot store the value inf.");
}

TEST(SQLMutationBuilder, WritesNoChangeWithoutAKey)
{
    const SQLMutationBuilder builder(DatabaseType::mysql);
    EXPECT_THROW(builder.deleteStatement(people(), {}), MutationError);
    EXPECT_THROW(builder.updateStatement(people(), { { "name", {} } }, {}), MutationError);
    EXPECT_EQ(builder.deleteStatement(people(), { { "a`b", {} }, { "c", Value::integer(-1) } }),
              "DELETE FROM `s`.`people` WHERE `a``b` IS NULL AND `c` = -1");
}

TEST(SQLMutationBuilder, WritesLiteralsAsEachServerReadsThem)
{
    struct Case {
        Value value;
        QString postgresql, mysql, sqlite;
    };
    for (const auto &[value, postgresql, mysql, sqlite] : std::initializer_list<Case> {
             { Value::text(R"(\')"), R"(E'\\''')", R"(REPLACE('\\''', '\\', LEFT('\\', 1)))", R"('\''')" },
             { Value::text(QString(QChar::Null)), R"(E'\000')", QString::fromLatin1("'\0'", 3),
               "('' || char(0) || '')" },
             { Value::boolean(true), "TRUE", "1", "1" },
             { Value::double_(2), "2.0", "2.0", "2.0" },
             { Value::double_(1.5e19), "1.5e+19", "15000000000000000000", "1.5e+19" },
             { Value::double_(-1.25e-5), "-1.25e-05", "-0.0000125", "-1.25e-05" },
             { Value::double_(1e300), "1e+300", "1e+300", "1e+300" },
             { Value::data("\x01\xab"), R"(E'\\x01ab')", "x'01ab'", "x'01ab'" },
             { Value::json("{}"), "'{}'::jsonb", "CAST('{}' AS JSON)", "'{}'" },
             { Value::date(*parseISO8601("2024-03-01T09:05:30.25Z")), "'2024-03-01T09:05:30.25Z'",
               "'2024-03-01 09:05:30.250000'", "'2024-03-01T09:05:30.25Z'" },
         }) {
        EXPECT_EQ(SQLMutationBuilder(DatabaseType::postgresql).literal(value), postgresql);
        EXPECT_EQ(SQLMutationBuilder(DatabaseType::mysql).literal(value), mysql);
        EXPECT_EQ(SQLMutationBuilder(DatabaseType::sqlite).literal(value), sqlite);
    }
}
