/*
 * Checks that notebooks survive being written and read again, and that unusable files are refused
 * with a reason. Most tests write a file, reopen it with readNotebook and compare values, exported
 * text or the bytes themselves. Many start from one complete sample file in which a single spot is
 * replaced. The last test covers the store that lists the notebooks of a folder.
 */
#include "notebooks/document/NotebookFormat.h"

#include "SampleNotebook.h"
#include "engines/mongo/documents/MongoResults.h"
#include "model/NotificationNames.h"
#include "model/export/ResultExport.h"
#include "notebooks/document/NotebookStore.h"
#include "notebooks/export/NotebookExporter.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "support/Testing.h"

#include <QDir>
#include <cmath>

using testing::HasSubstr;
using Value = DatabaseValue;

namespace {

// Has exactly the layout that the writer produces, with sorted keys and one row per line, because
// it is compared byte for byte. The source text contains what looks like the start of the rows,
// 19.90 ends in a zero that a double would lose, and rowCount exceeds the three rows held.
const QByteArray fullFile = R"({
  "cells": [
    {
      "chart": {
        "type": "pie",
        "xColumn": "a",
        "yColumn": "b"
      },
      "id": "one",
      "result": {
        "columnTypes": [
          "int4"
        ],
        "columns": [
          "a",
          "b"
        ],
        "duration": 12,
        "executedAt": "2026-01-31T09:05:00Z",
        "rowCount": 9,
        "rows": [
          [42, 19.90],
          [true, "true"],
          [null, 1e+20]
        ]
      },
      "source": "SELECT '\"rows\": ['",
      "sourceModifiedAt": "2026-01-31T09:05:01Z",
      "type": "sql"
    },
    {
      "id": "two",
      "source": "é",
      "type": "markdown"
    }
  ],
  "connection": {
    "database": "shop",
    "id": "c",
    "source": "s"
  },
  "createdAt": "2026-01-30T00:00:00Z",
  "orm": {
    "schemaPath": "p",
    "type": "t"
  },
  "updatedAt": "2026-01-31T10:00:00Z",
  "version": 7
}
)";

class NotebookFormat : public testing::Test {
protected:
    // Writes the sample with each occurrence of one text replaced and reads it back. The check
    // that the text occurs keeps a case from passing on an unchanged file when the sample is
    // edited.
    NotebookDocument readChanged(const QByteArray &before, const QByteArray &after) const
    {
        EXPECT_TRUE(fullFile.contains(before)) << before.toStdString();
        writeFileAtomically(path, QByteArray(fullFile).replace(before, after));
        return readNotebook(path);
    }

    const QString path = TestRun::makeFolder() + "/a.bnnotebook";
};

}

TEST_F(NotebookFormat, WritesBackAllThatItHasReadButTheTimeOfSaving)
{
    // The unknown key is accepted but not written back: the file is compared with the sample that
    // lacks it.
    const NotebookDocument document = readChanged(R"("version")", R"("unknown": {"rows": [{}]}, "version")");
    // The sample's source was modified one second after its execution.
    EXPECT_TRUE(document.cells[0].isStale());
    writeNotebook(document, path);

    const Timestamp savedAt = readNotebook(path).updatedAt;
    EXPECT_GT(savedAt, currentTimestamp() - std::chrono::hours(1));
    EXPECT_EQ(*readFile(path), QByteArray(fullFile).replace("2026-01-31T10:00:00Z", iso8601Text(savedAt).toUtf8()));
}

TEST_F(NotebookFormat, RefusesADamagedOrForeignFileAndSaysWhy)
{
    // Each case holds the text to replace, its replacement and a part of the expected message.
    // Where the first is the whole sample, the replacement becomes the entire file; the other
    // cases spoil one spot.
    const QByteArray cases[][3] {
        { fullFile, "", "Invalid JSON" },
        { fullFile, fullFile.left(400), "Invalid JSON" },
        { fullFile, "[]", "“cells”" },
        { fullFile, R"({"cells": {"x": {"result": {"rows": [[1]]}}}})", "“cells”" },
        { fullFile, QByteArray(100'000, '['), "nested too deeply" },
        { R"("version": 7)", R"("nbformat": 4)", "“version”" },
        { R"("version": 7)", R"("version": 1e300)", "“version”" },
        { R"("markdown")", R"("text")", "\"text\"" },
        { R"("pie")", R"("area")", "\"area\"" },
        { "2026-01-30T00:00:00Z", "2026-01-30", "“createdAt”" },
        { "[42, 19.90]", "42", "“rows”" },
        { "[42, 19.90]", "[[42]]", "CellValue: unsupported JSON primitive" },
        { "[42, 19.90]", "[{}]", "CellValue: unsupported JSON primitive" },
    };
    // The message has to name both the general problem and the particular reason.
    for (const auto &[before, after, reason] : cases) {
        EXPECT_THAT(failureOf([&] { readChanged(before, after); }).toStdString(),
                    testing::AllOf(HasSubstr("is not a Brindle notebook"), HasSubstr(reason.toStdString())));
    }
}

TEST_F(NotebookFormat, MendsWhatAMergeOrAnotherWriterLeaves)
{
    // The second cell now has the same id as the first, and a null result. The first keeps its id,
    // while the second gets a new one, 36 characters being the length of a UUID without braces.
    const NotebookDocument merged = readChanged(R"("two")", R"("one", "result": null)");
    EXPECT_EQ(merged.cells[0].id, "one");
    EXPECT_EQ(merged.cells[1].id.size(), 36);

    // The rows become [], [1] and [2, 3, 4], followed by the two untouched ones. With two columns,
    // missing values read as null and the surplus 4 is dropped.
    const CellResult ragged = *readChanged("[42, 19.90]", "[], [1], [2, 3, 4]").cells[0].result;
    QStringList texts;
    // Walks the first four rows value by value: index 5, for instance, is row 2, column 1, which
    // holds 3.
    for (int index = 0; index < 8; ++index)
        texts << ragged.value(index / 2, index % 2).displayText();
    EXPECT_EQ(texts.join(' '), "NULL NULL 1 NULL 2 3 true true");
}

TEST_F(NotebookFormat, KeepsEveryDigitThroughSavingAndExporting)
{
    // Far beyond the range of a double, so it keeps its digits but is no longer treated as a
    // number after reopening.
    const QString hugeNumber(400, '9');
    // Each case holds a value, its text after reopening and whether it still counts as a number.
    // 18446744073709551615 is the largest unsigned 64-bit integer, and 9007199254740993 is the
    // first whole number that a double cannot hold. Digits that were text must stay text.
    const std::tuple<Value, QString, bool> cases[] {
        { Value::decimal("19.90"), "19.90", true },
        { Value::decimal("123456789012345678901234"), "123456789012345678901234", true },
        { Value::decimal("18446744073709551615"), "18446744073709551615", true },
        { Value::integer(-9'007'199'254'740'993), "-9007199254740993", true },
        { Value::double_(2), "2", true },
        { Value::double_(1.5e-7), "1.5e-07", true },
        { Value::decimal(hugeNumber), hugeNumber, false },
        { Value::text("12345678901234567890"), "12345678901234567890", false },
        { Value::double_(NAN), "NaN", false },
        { Value::double_(-INFINITY), "-Infinity", false },
        { Value::date(*parseISO8601("2026-01-31T09:05:00.25Z")), "2026-01-31T09:05:00.25Z", false },
        { Value::data("\x01\x02"), "AQI=", false },
        { Value::text("é\\\n"), "é\\\n", false },
    };
    for (const auto &[value, text, isNumber] : cases) {
        const auto result = CellResult::from(QueryResult::fromValues({ { "v" } }, { { value } }));
        writeNotebook({ .cells = { cellOf(CellType::sql, "", result) } }, path);
        const NotebookDocument reopened = readNotebook(path);

        EXPECT_EQ(reopened.cells[0].result->toQueryResult().value(0, 0).description(), text);
        // A number is recognised by the end of its cell's class attribute, while other values have
        // a cell without a class.
        EXPECT_THAT(NotebookExporter::html(reopened).toStdString(),
                    HasSubstr(((isNumber ? "-num\">" : "<td>") + text + "</td>").toStdString()));
        // The column's head follows its values, so it is marked as numeric in just the same cases.
        EXPECT_EQ(NotebookExporter::html(reopened).contains("-num\">v</th>"), isNumber) << text.toStdString();
        const Json jupyter = parseJson(NotebookExporter::jupyterData(reopened));
        EXPECT_EQ(jupyter["cells"][0]["outputs"][0]["data"]["text/plain"][1].get<QString>(), text + '\n');
    }
}

TEST_F(NotebookFormat, AReopenedCellExportsItsDocumentsAsWholeAsBefore)
{
    // An id, a date and bytes have types that a table of plain values would not keep.
    const QByteArray document = R"({"_id": {"$oid": "65a1b2c3d4e5f60718293a4b"}, "at": {"$date": {"$numberLong": "1"}},
        "bytes": {"$binary": {"base64": "eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4", "subType": "00"}}})";
    const QueryResult result = makeQueryResult({ MongoBSONDocument::fromJSON(document, {}) });
    writeNotebook({ .cells = { cellOf(CellType::mongoShell, "", CellResult::from(result)) } }, path);
    // Reads the file anew at each call, so the loop further down sees the damage it has just done.
    const auto reopened = [this] { return readNotebook(path).cells[0].result->toQueryResult(); };
    for (const ExportFormat format : allCases<ExportFormat>())
        EXPECT_EQ(exportToText(format, { reopened() }), exportToText(format, { result }));

    const QByteArray file = *readFile(path);
    // Once the documents stored beside the rows are missing under their key or no longer parse,
    // the notebook must still open. The JSON export then falls back on the displayed text, in
    // which the id reads ObjectId(...). Each damage starts from the intact file.
    for (const auto &[before, after] : { std::pair { "\"wholeRows\"", "\"other\"" }, { " : ", " ; " } }) {
        writeFileAtomically(path, QByteArray(file).replace(before, after));
        EXPECT_THAT(exportToText(ExportFormat::json, { reopened() }).toStdString(), HasSubstr("ObjectId("));
    }
}

TEST_F(NotebookFormat, StaysReadableAfterAServerSentInvalidText)
{
    const auto rows = ResultRows::create({ ColumnFormat::text });
    // The byte FF cannot occur in UTF-8. Filling the rows directly gets it past QString, which
    // would already have replaced it.
    rows->append(std::array { std::string_view("a\xFF") });
    writeNotebook({ .cells = { cellOf(CellType::sql, "", CellResult { .columns = { "v" }, .rows = rows }) } }, path);
    // The stray byte comes back as the replacement character instead of making the file
    // unreadable.
    EXPECT_EQ(readNotebook(path).cells[0].result->value(0, 0).displayText(), "a\uFFFD");
}

TEST(NotebookStore, ListsItsOwnFilesWithTheNewestFirst)
{
    // The folder does not exist yet. mkdir creates no parents, so the assertion below holds only
    // if the store has made it.
    NotebookStore store(TestRun::makeFolder() + "/new");
    int announcements = 0;
    notifications().observe(brindleNotebooksChanged, &store, [&] { ++announcements; });
    store.refresh();
    ASSERT_TRUE(QDir(store.folder()).mkdir("inner"));

    int age = 0;
    // Just the first two names belong in the list: the others differ in the case of the suffix,
    // are hidden, have another suffix or lie in a subfolder.
    for (const QString name : { "z.y.bnnotebook", "a.bnnotebook", "x.BNNOTEBOOK", ".hidden.bnnotebook", "notes.json",
                                "inner/deep.bnnotebook" }) {
        QFile file(store.folder() + '/' + name);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        // Each file is dated a day before the previous one, since files made in quick succession
        // could share a time and have no clear order.
        file.setFileTime(QDateTime::currentDateTime().addDays(--age), QFile::FileModificationTime);
    }
    store.refresh();
    EXPECT_THAT(
        store.notebooks(),
        testing::ElementsAre(testing::Field(&NotebookEntry::name, "z.y"), testing::Field(&NotebookEntry::name, "a")));
    EXPECT_EQ(announcements, 2);
    EXPECT_FALSE(store.contains(store.folder() + "/inner/deep.bnnotebook"));
    // This path begins with the same characters as the store's folder but lies in a sibling, so
    // comparing bare prefixes is not enough.
    EXPECT_FALSE(store.contains(store.folder() + "-old/a.bnnotebook"));
}
