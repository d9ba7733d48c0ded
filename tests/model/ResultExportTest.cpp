#include "model/export/ResultExport.h"

#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "support/FullDisk.h"
#include "support/Testing.h"

#include <QBuffer>
#include <QDir>
#include <cmath>

namespace {

using Value = DatabaseValue;

QueryResult oneColumn(const QList<Value> &values)
{
    QList<QList<Value>> rows;
    for (const Value &value : values)
        rows.append({ value });
    return QueryResult::fromValues({ { "c" } }, rows);
}

QString exported(ExportFormat format, const QueryResult &result) { return exportToText(format, { result }); }

}

TEST(ResultExport, DelimitedFieldsAreQuotedOnlyWhereAReaderNeedsIt)
{
    const auto result = QueryResult::fromValues({ { "a\"" }, { "b" } },
                                                { { Value::text("x,y"), Value::text("x\ty") },
                                                  { Value::null(), Value::text("NULL") },
                                                  { Value::text(""), Value::text("é\n") },
                                                  { Value::double_(2), Value::integer(3) } });
    EXPECT_EQ(exported(ExportFormat::csv, result), "\"a\"\"\",b\r\n\"x,y\",x\ty\r\nNULL,\"NULL\"\r\n,\"é\n\"\r\n2.0,3");
    EXPECT_EQ(exported(ExportFormat::tsv, result),
              "\"a\"\"\"\tb\r\nx,y\t\"x\ty\"\r\nNULL\t\"NULL\"\r\n\t\"é\n\"\r\n2.0\t3");
    EXPECT_EQ(exported(ExportFormat::csv, oneColumn({ Value::text("\\."), Value::text("") })), "c\r\n\"\\.\"\r\n\"\"");
}

TEST(ResultExport, AFileHoldsValidUTF8WhateverTheServerSent)
{
    const auto rows = ResultRows::create({ ColumnFormat::text });
    rows->append(std::array { std::string_view("a\xff") });
    const QString path = TestRun::makeFolder() + "/export";
    exportToFile(path, ExportFormat::csv, { { .columns = { { "c" } }, .rows = rows } });
    EXPECT_EQ(readFile(path), "c\r\na\xef\xbf\xbd");
}

TEST(ResultExport, JSONIsIndentedAndSortedAndKeepsEveryDigit)
{
    const auto result = QueryResult::fromValues(
        { { "b" }, { "a" }, { "B" } },
        { { Value::data("\x01\xab\xff"),
            Value::json(R"( {"z": [12345678901234567890123, 1.10, {}], "\u00e9/": null} )"), Value::boolean(true) } });
    EXPECT_EQ(exported(ExportFormat::json, result), R"([
  {
    "B" : true,
    "a" : {
      "z" : [
        12345678901234567890123,
        1.10,
        {}
      ],
      "é\/" : null
    },
    "b" : "Aav\/"
  }
])");
}

TEST(ResultExport, JSONReadsBackAsTheSameValues)
{
    const QString awkward = QString("\"\\/\b\f\n\r\t\x1f é 😀") + QChar::Null;
    const QString tooDeep = QString(50'000, '[') + QString(50'000, ']');
    const QList<std::pair<Value, Json>> cases {
        { Value::null(), nullptr },
        { Value::text(awkward), awkward },
        { Value::integer(INT64_MIN), INT64_MIN },
        { Value::double_(1e-5), 1e-5 },
        { Value::decimal("-19.90"), -19.9 },
        { Value::double_(-INFINITY), "-inf" },
        { Value::date(*parseISO8601("2024-05-01T12:30:00.25Z")), "2024-05-01T12:30:00.25Z" },
        { Value::json(R"([ "a\\", "\"]", [ ], -1e3 ])"), Json::array({ "a\\", "\"]", Json::array(), -1000.0 }) },
        { Value::json("42"), "42" },
        { Value::json("{broken"), "{broken" },
        { Value::json(tooDeep), tooDeep },
        { Value::text("{}"), "{}" },
    };
    QList<Value> values;
    for (const auto &[value, json] : cases)
        values.append(value);
    const Json rows = parseJson(exported(ExportFormat::json, oneColumn(values)).toUtf8());
    for (qsizetype row = 0; row < cases.size(); ++row)
        EXPECT_EQ(rows.at(row).at("c").dump(), cases[row].second.dump());
}

TEST(ResultExport, ColumnsOfOneNameAreAllKept)
{
    const auto result = QueryResult::fromValues({ { "id" }, { "id" }, { "id_2" } },
                                                { { Value::integer(1), Value::integer(2), Value::integer(3) } });
    EXPECT_EQ(parseJson(exported(ExportFormat::json, result).toUtf8()).dump(), R"([{"id":1,"id_2":3,"id_3":2}])");
    EXPECT_TRUE(exported(ExportFormat::sql, result).contains(R"(("id", "id_3", "id_2"))"));
}

TEST(ResultExport, SQLComesInBatches)
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    const auto result = oneColumn({ Value::text("O'Brien"), Value::null(), Value::boolean(false) });
    exportSQLInserts(buffer, { .result = result, .tableName = "t\"" }, 2);
    EXPECT_EQ(buffer.data(), R"(INSERT INTO "t""" ("c")
VALUES
  ('O''Brien'),
  (NULL);

INSERT INTO "t""" ("c")
VALUES
  (FALSE);)");
}

TEST(ResultExport, WritesTheChosenRowsInTheirOrder)
{
    ExportRequest request { oneColumn({ Value::integer(0), Value::integer(1), Value::integer(2) }), { { 2, 0 } } };
    EXPECT_EQ(exportToText(ExportFormat::csv, request), "c\r\n2\r\n0");
    request.rowOrder->clear();
    EXPECT_EQ(exportToText(ExportFormat::csv, request), "c");
    EXPECT_EQ(exportToText(ExportFormat::json, request), "[]");
    EXPECT_EQ(exportToText(ExportFormat::sql, request), "-- No data to export");
}

TEST(ResultExport, AStopHalfWayLeavesTheFileAsItWas)
{
    const QDir folder(TestRun::makeFolder());
    const QString path = folder.filePath("export.csv");
    writeFileAtomically(path, "old");
    std::stop_source stop;
    QList<qsizetype> progress;
    const ExportRequest request { .result = oneColumn(QList<Value>(30, Value::text(QString(100'000, 'x')))),
                                  .stop = stop.get_token(),
                                  .onProgress = [&](qsizetype rowsWritten) {
                                      progress.append(rowsWritten);
                                      stop.request_stop();
                                  } };
    EXPECT_THROW(exportToFile(path, ExportFormat::csv, request), UserCancelled);
    EXPECT_THAT(progress, testing::ElementsAre(testing::AllOf(testing::Gt(0), testing::Lt(30))));
    EXPECT_EQ(readFile(path), "old");
    EXPECT_EQ(folder.entryList(QDir::Files), QStringList { "export.csv" });
}

TEST(ResultExport, AFailedWriteIsReported)
{
    const ExportRequest request { oneColumn({ Value::integer(1) }) };
    EXPECT_THROW(exportToFile(TestRun::makeFolder() + "/gone/export.csv", ExportFormat::csv, request), FileError);
    const QString path = TestRun::makeFolder() + "/export.csv";
    EXPECT_THROW((FullDisk(2), exportToFile(path, ExportFormat::csv, request)), FileError);
    EXPECT_FALSE(QFile::exists(path));
    QFile full("/dev/full");
    ASSERT_TRUE(full.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    EXPECT_THROW(exportJSON(full, request), FileError);
}
