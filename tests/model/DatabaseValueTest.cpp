#include "model/result/QueryResult.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

namespace {

using Value = DatabaseValue;

TEST(DatabaseValue, ConvertsTypedTextByTheColumnType)
{
    const struct {
        QString type, typed;
        std::optional<Value> expected; // nothing: it stays text
    } cases[] {
        { "BOOLEAN", "Yes", Value::boolean(true) },
        { "bool", "F", Value::boolean(false) },
        { "bool", " true" },
        { "bit", "1", Value::boolean(true) },
        { "bit", "5", Value::integer(5) },
        { "int4", "+42", Value::integer(42) },
        { "int8", "-9223372036854775808", Value::integer(std::numeric_limits<qint64>::min()) },
        { "int8", "9223372036854775808" },
        { "int4", "+-1" },
        { "int4", "" },
        { "numeric", "1e3" },
        { "numeric", ".5" },
        { "numeric", "-0.10", Value::decimal("-0.10") },
        { "numeric", "12345678901234567891", Value::decimal("12345678901234567891") },
        { "numeric", "1.0 OR true" },
        { "decimal", "1,5" },
        { "float8", "12345678901234567891", Value::double_(12345678901234567891.0) },
        { "real", "--1" },
        { "jsonb", "no JSON", Value::json("no JSON") },
        { "text[]", "{a}", Value::array("{a}") },
        { "jsonb[]", "{1}", Value::array("{1}") },
        { "UNSIGNED BIG INT", "5", Value::integer(5) },
        { "numeric(10,2)", "100", Value::decimal("100") },
        { "interval", "5" },
        { "timestamp", "2024-05-01T14:30:00.25+02:00" },
        { "date", "2024-05-01" },
    };
    for (const auto &[type, typed, expected] : cases)
        EXPECT_EQ(Value::parse(typed, type), expected.value_or(Value::text(typed))) << type << ' ' << typed;
}

const QList<std::pair<Value, QString>> descriptions {
    { Value::null(), "NULL" },
    { Value::text(""), "" },
    { Value::text(QString(QChar::ByteOrderMark) + "ü"), QString(QChar::ByteOrderMark) + "ü" },
    { Value::integer(std::numeric_limits<qint64>::min()), "-9223372036854775808" },
    { Value::double_(3), "3.0" },
    { Value::double_(0.0001), "0.0001" },
    { Value::double_(0.00001), "1e-05" },
    { Value::double_(1e15), "1000000000000000.0" },
    { Value::double_(1e16), "1e+16" },
    { Value::double_(-qInf()), "-inf" },
    { Value::decimal("407.60"), "407.60" },
    { Value::decimal("1e-07"), "1e-07" },
    { Value::boolean(false), "false" },
    { Value::date(Timestamp(std::chrono::seconds(1714566600))), "2024-05-01T12:30:00Z" },
    { Value::date(Timestamp(std::chrono::microseconds(-750'000))), "1969-12-31T23:59:59.25Z" },
    { Value::data(QByteArray(16, '\0')), "16 bytes" },
    { Value::json("{}"), "{}" },
};

TEST(DatabaseValue, HasOneTextForm)
{
    for (const auto &[value, text] : descriptions)
        EXPECT_EQ(value.description(), text);
    EXPECT_NE(Value::text("{}"), Value::json("{}"));
    EXPECT_EQ(qHash(Value::double_(0.0), 0), qHash(Value::double_(-0.0), 0));
}

TEST(ResultRows, GivesBackEveryKindOfValue)
{
    QList<QList<Value>> rows;
    for (const auto &[value, text] : descriptions)
        rows.append({ value, Value::text(text.repeated(100'000)) }); // some rows are larger than a block
    const auto result = QueryResult::fromValues({ { "value" }, { "filler" } }, rows);
    ASSERT_EQ(result.rows->count(), rows.size());
    for (qsizetype row = 0; row < rows.size(); ++row) {
        EXPECT_TRUE(result.rows->values(row) == rows[row]) << descriptions[row].second;
        if (const auto cell = result.rows->verbatim(row, 0))
            EXPECT_EQ(fromUtf8(cell->text), descriptions[row].second);
    }
}

TEST(ResultRows, DecodesServerTextByColumnAndTellsEmptyFromNull)
{
    const auto rows = ResultRows::create({ ColumnFormat::text, ColumnFormat::integer, ColumnFormat::exactNumber });
    rows->append(std::array<std::string_view, 3> { "", "007", "1.50" });
    rows->append(
        std::array<std::string_view, 3> { std::string_view(), "18446744073709551615", "0.12345678901234567891" });
    EXPECT_EQ(rows->values(0), (QList { Value::text(""), Value::integer(7), Value::decimal("1.50") }));
    EXPECT_FALSE(rows->verbatim(0, 1));
    EXPECT_EQ(
        rows->values(1),
        (QList { Value::null(), Value::decimal("18446744073709551615"), Value::decimal("0.12345678901234567891") }));
}

TEST(ResultRows, ReadsWhatTheServerLeftOutAsNull)
{
    const auto rows = ResultRows::create({ ColumnFormat::text });
    rows->append(std::array<std::string_view, 1> { "only" });
    for (const auto &[row, column] : { std::pair(0, 1), std::pair(1, 0), std::pair(1, 1) }) {
        EXPECT_TRUE(rows->value(row, column).isNull());
        EXPECT_TRUE(rows->bytes(row, column).empty());
        EXPECT_FALSE(rows->verbatim(row, column));
        EXPECT_FALSE(rows->geometry(row, column));
    }
    EXPECT_TRUE(ResultRows::create({})->value(0, 0).isNull());
}

TEST(DatabaseValue, WritesPointsInTimeAsPostgreSQLReadsThem)
{
    const auto database = PostgreSQLServer::createDatabase();
    for (const qint64 microseconds : { -62135596800'000'000, -1L, 951782400'000'001, 253402300799'999'999 }) {
        const QString text = iso8601Text(Timestamp(std::chrono::microseconds(microseconds)));
        EXPECT_EQ(
            PostgreSQLServer::query(database, "SELECT (extract(epoch FROM '" + text + "'::timestamptz) * 1e6)::int8"),
            QString::number(microseconds));
    }
}

}
