#include "model/export/ResultExport.h"
#include "platform/json/Json.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"

#include <QProcess>

namespace {

constexpr auto original = R"sql(
    CREATE TABLE original (id int, "a ""text""," text, exact numeric, approximate float8, truth bool, moment timestamptz,
        document jsonb, list text[], bytes bytea);
    INSERT INTO original VALUES
        (1, E'a,b\t"c"\r\n''d\\ é😀', 12345678901234567890.123, 0.30000000000000004, TRUE,
            '2024-05-01 12:30:00.000001+02', '{"n": 12345678901234567890.10, "s": "\"\\/"}', '{"a b",NULL}', '\x00275cff'),
        (2, 'NULL', 1e19, 'NaN', FALSE, 'infinity', '42', '{}', ''),
        (3, '', 0.10, '-Infinity', NULL, '0044-03-15 BC', 'null', NULL, NULL),
        (4, NULL, NULL, 1e-300, NULL, NULL, NULL, NULL, NULL);
)sql";

class ExportRoundTrip : public testing::Test {
protected:
    QString exportOriginal(ExportFormat format)
    {
        const QString path = TestRun::makeFolder() + "/export";
        exportToFile(path, format, { wait(database.engine->execute("SELECT * FROM original ORDER BY id")) });
        database.query("DROP TABLE IF EXISTS exported_data; CREATE TABLE exported_data (LIKE original)");
        return path;
    }

    QString rowsThatCameBack()
    {
        return database.query("SELECT COUNT(*) FROM (TABLE original INTERSECT TABLE exported_data) same");
    }

    SQLTestDatabase database { DatabaseType::postgresql, original };
};

/// The column of texts as Python's reader gives it; `rows` is an expression over `file`.
Json textsReadBy(const QString &rows, const QString &path)
{
    const QString script = R"(import csv, json, sys
file = open(sys.argv[1], newline='', encoding='utf-8')
print(json.dumps([row['a "text",'] for row in %1])))";
    QProcess python;
    python.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    python.start("python3", { "-c", script.arg(rows), path });
    python.waitForFinished(-1);
    return parseJson(python.readAllStandardOutput());
}

}

TEST_F(ExportRoundTrip, PostgreSQLTakesBackTheSameRows)
{
    const auto psql = [this](const QString &command) { PostgreSQLServer::psql(database, command); };
    psql("\\i " + exportOriginal(ExportFormat::sql));
    EXPECT_EQ(rowsThatCameBack(), "4");

    for (const auto &[format, delimiter] : { std::pair { ExportFormat::csv, "," }, { ExportFormat::tsv, "\\t" } }) {
        psql(QString("\\copy exported_data FROM '%1' (FORMAT csv, HEADER match, NULL 'NULL', DELIMITER E'%2')")
                 .arg(exportOriginal(format), delimiter));
        EXPECT_EQ(rowsThatCameBack(), "4") << rawValue(format);
    }
}

TEST_F(ExportRoundTrip, SQLKeepsTheTextOfAJSONColumn)
{
    const QString document = R"({"b": 1,  "a": 2, "a": 3})";
    database.query("ALTER TABLE original ALTER document TYPE json USING '" + document + "'");
    PostgreSQLServer::psql(database, "\\i " + exportOriginal(ExportFormat::sql));
    EXPECT_EQ(database.query("SELECT document FROM exported_data"), document);
}

TEST_F(ExportRoundTrip, SQLKeepsEveryDigitAndEveryDimension)
{
    database.query(R"sql(
        CREATE EXTENSION postgis; DROP TABLE original;
        CREATE TABLE original (id int, exact numeric, whole numeric(30), zero float8, shape geometry);
        INSERT INTO original VALUES
            (1, 19.90, 42, '-0', 'POINT M (1 2 3)'), (2, 100, 12345678901234560000, 0, 'SRID=4326;POLYGON EMPTY'),
            (3, 'NaN', -1, 1, 'GEOMETRYCOLLECTION M (POINT M EMPTY, LINESTRING M (0 0 1, 1 1 2))'),
            (4, 0.000, 0, 1, 'MULTIPOINT Z (EMPTY, (1 2 3))'), (5, 1e-30, 0, 1, 'MULTIPOLYGON ZM EMPTY'),
            (6, -0.5, 0, 1, 'GEOMETRYCOLLECTION Z (POLYGON Z EMPTY, POINT Z (1 2 3))'),
            (7, 0, 0, 1, 'CIRCULARSTRING(0 0, 1 1, 2 0)'))sql");
    PostgreSQLServer::psql(database, "\\i " + exportOriginal(ExportFormat::sql));
    const QString asText = "SELECT string_agg(t::text, E'\\n' ORDER BY id) FROM %1 t";
    EXPECT_EQ(database.query(asText.arg("exported_data")), database.query(asText.arg("original")));
}

TEST(ExportOfBytes, SpellsAWholeColumnOfThemAlikeButLeavesTextsAsTheyAre)
{
    struct Expected {
        DatabaseType type;
        const char *json, *csv;
    };
    for (const auto &[type, json, csv] : {
             Expected { DatabaseType::mysql, "MDA3", "\\x303037" },
             Expected { DatabaseType::sqlite, "007", "007" }, // which tells texts from bytes cell by cell
         }) {
        const SQLTestDatabase database(type,
                                       "CREATE TABLE t (mixed BLOB, words BLOB);"
                                       "INSERT INTO t VALUES ('007', 'a'), (x'ff00', NULL)");
        const ExportRequest request { wait(database.engine->execute("SELECT * FROM t")) };
        EXPECT_EQ(parseJson(exportToText(ExportFormat::json, request).toUtf8()).dump(),
                  QString(R"([{"mixed":"%1","words":"a"},{"mixed":"/wA=","words":null}])").arg(json).toStdString());
        EXPECT_EQ(exportToText(ExportFormat::csv, request), QString("mixed,words\r\n%1,a\r\n\\xff00,NULL").arg(csv));
    }
}

TEST_F(ExportRoundTrip, OtherReadersGetTheSameTexts)
{
    const char *awkward = "a,b\t\"c\"\r\n'd\\ é😀";
    EXPECT_EQ(textsReadBy("csv.DictReader(file, strict=True)", exportOriginal(ExportFormat::csv)),
              Json::array({ awkward, "NULL", "", "NULL" }));
    EXPECT_EQ(textsReadBy("json.load(file)", exportOriginal(ExportFormat::json)),
              Json::array({ awkward, "NULL", "", nullptr }));
}
