// One table of types for every SQL engine: each value is read as it should be, and survives being written back.

#include "model/editing/PendingChanges.h"
#include "support/SQLTestDatabase.h"

namespace {

using enum DatabaseType;
using Value = DatabaseValue;

struct TypeCase {
    QList<DatabaseType> engines;
    QString type;
    QString literal;
    Value expected;
    /// A value so close that a careless key would find it too. Without it the type is not tried as a key.
    QString neighbour;
};

Value bytes(const char *hex) { return Value::data(QByteArray::fromHex(hex)); }

QList<TypeCase> typeCases()
{
    const QList all { postgresql, mysql, sqlite };
    const QList servers { postgresql, mysql };
    // clang-format off
    return {
        { all, "int", "NULL", Value::null() },
        { all, "smallint", "-7", Value::integer(-7), "7" },
        { all, "bigint", "9223372036854775807", Value::integer(9223372036854775807), "9223372036854775806" },
        { { sqlite }, "double precision", "0.1", Value::double_(0.1), "0.10000000000000002" },
        { { sqlite }, "double precision", "1.5e20", Value::double_(1.5e20), "1.5e19" },
        { servers, "double precision", "0.1", Value::decimal("0.1"), "0.10000000000000002" },
        { servers, "double precision", "3", Value::decimal("3"), "3.0000000000000004" },
        { { postgresql }, "double precision", "1.5e20", Value::decimal("1.5e+20"), "1.5e19" },
        { { postgresql }, "double precision", "'-0'", Value::decimal("-0"), "5e-324" },
        { { postgresql }, "real", "1234567", Value::decimal("1.234567e+06"), "1234567.1" },
        { { postgresql }, "real", "'NaN'", Value::text("NaN"), "'Infinity'" },
        { { mysql }, "double", "1.5e20", Value::decimal("1.5e20"), "1.5e19" },
        { { mysql }, "double", "1.2345678901234568e-15", Value::decimal("0.0000000000000012345678901234568"), "1.234567890123457e-15" },
        { { mysql }, "double(8, 2) zerofill", "4.1", Value::decimal("4.10"), "4.11" },
        { all, "varchar(40)", "''", Value::text(""), "'x'" },
        { all, "varchar(40)", "'NULL'", Value::text("NULL"), "''" },
        { all, "varchar(40)", "'it''s \"Grüße\" 🐘; -- ?'", Value::text("it's \"Grüße\" 🐘; -- ?"), "'it'" },
        { all, "text", "'two\nlines'", Value::text("two\nlines") },
        { { postgresql, sqlite }, "text", R"('\'' OR 1=1 --\')", Value::text(R"(\' OR 1=1 --\)"), "'x'" },
        { { mysql }, "varchar(40)", R"('\\'' OR 1=1 --\\')", Value::text(R"(\' OR 1=1 --\)"), "'x'" },
        { { mysql }, "varchar(40)", R"('a\0b')", Value::text(QString::fromLatin1("a\0b", 3)), "'a'" },

        { servers, "decimal(10, 2)", "12.50", Value::decimal("12.50"), "12.51" },
        { servers, "decimal(20)", "12345678901234567891", Value::decimal("12345678901234567891"), "12345678901234567892" },
        { servers, "decimal(20)", "10000000000000000000", Value::decimal("10000000000000000000"), "10000000000000000001" },
        { servers, "decimal(21, 20)", "0.12345678901234567891", Value::decimal("0.12345678901234567891"), "0.12345678901234567892" },
        { { mysql }, "bigint unsigned", "18446744073709551615", Value::decimal("18446744073709551615"), "18446744073709551614" },
        { { mysql }, "int(5) zerofill", "42", Value::text("00042"), "420" },
        { { mysql }, "bigint zerofill", "9007199254740993", Value::text("00009007199254740993"), "9007199254740992" },
        { { mysql }, "tinyint(1)", "1", Value::integer(1), "0" },
        { { mysql }, "float", "19.99", Value::decimal("19.99"), "19.98" },
        { { mysql }, "decimal(6, 2) zerofill", "0.5", Value::decimal("0.50"), "5" },

        { { postgresql }, "timestamp", "'2024-01-05 10:20:30.000025'", Value::text("2024-01-05 10:20:30.000025"), "'2024-01-05 10:20:30'" },
        { { mysql }, "datetime(6)", "'2024-01-05 10:20:30.000025'", Value::text("2024-01-05 10:20:30.000025"), "'2024-01-05 10:20:30'" },
        { { mysql }, "timestamp(2)", "'2024-01-05 10:20:30.25'", Value::text("2024-01-05 10:20:30.25"), "'2024-01-05 10:20:30'" },
        { { mysql }, "datetime", "'9999-12-31 23:59:59'", Value::text("9999-12-31 23:59:59"), "'1000-01-01'" },
        { { mysql }, "datetime", "'0000-00-00 00:00:00'", Value::text("0000-00-00 00:00:00"), "'2024-01-05'" },
        { { mysql }, "date", "'2024-01-05'", Value::text("2024-01-05"), "'2024-01-06'" },
        { { mysql }, "time(3)", "'-100:20:30.25'", Value::text("-100:20:30.250"), "'-100:20:30'" },
        { { mysql }, "year", "2024", Value::text("2024"), "2025" },

        { { postgresql }, "bytea", R"('\x00ff27')", bytes("00ff27"), R"('\x00fe27')" },
        { { mysql }, "varbinary(16)", "x'00ff27'", bytes("00ff27"), "x'00fe27'" },
        { { mysql }, "varbinary(16)", "x'c328'", bytes("c328"), "x'c428'" },
        { { mysql }, "binary(4)", "'ab'", bytes("61620000"), "'abc'" },
        { { mysql }, "varbinary(16)", "'Grüße\t'", Value::text("Grüße\t"), "'grüße\t'" },
        { { mysql, sqlite }, "blob", "x'00ff27'", bytes("00ff27") },
        { { sqlite }, "blob", "x''", bytes(""), "''" },

        { { postgresql }, "boolean", "true", Value::boolean(true), "false" },
        { { mysql }, "bit(1)", "1", Value::boolean(true), "0" },
        { { mysql }, "bit(1)", "0", Value::boolean(false), "1" },
        { { mysql }, "bit(12)", "49", Value::integer(49), "1" },
        { { mysql }, "bit(64)", "18446744073709551615", bytes("ffffffffffffffff") },
        { { mysql }, "enum('2', '1')", "'1'", Value::text("1"), "'2'" },
        { { mysql }, "set('a', 'b')", "'a,b'", Value::text("a,b"), "'a'" },
        { { mysql }, "point", "POINT(0, 0)", bytes("00000000010100000000000000000000000000000000000000") },
    };
    // clang-format on
}

class CellValues : public testing::TestWithParam<DatabaseType> {
protected:
    /// Rows 1 and 2 hold the value and its neighbour in `value`, which is a part of the key, and nothing in `copy`.
    void createTable(const TypeCase &each) const
    {
        const bool isKey = !each.neighbour.isEmpty();
        database.query(QString("DROP TABLE IF EXISTS t;"
                               "CREATE TABLE t (n int, part int, value %1, copy %1 NULL, PRIMARY KEY (part, %2));"
                               "INSERT INTO t VALUES (1, 0, %3, NULL), (2, 0, %4, NULL)")
                           .arg(each.type, isKey ? "value" : "n", each.literal, isKey ? each.neighbour : each.literal));
    }

    QueryResult load() const { return wait(database.engine->execute("SELECT value, copy, part, n FROM t ORDER BY n")); }

    const SQLTestDatabase database { GetParam() };
};

INSTANTIATE_FOR_SQL_ENGINES(CellValues);

TEST_P(CellValues, AreReadAndWrittenBackToExactlyTheirRow)
{
    for (const TypeCase &each : typeCases()) {
        if (!each.engines.contains(GetParam()))
            continue;
        SCOPED_TRACE(each.type + ' ' + each.literal);
        createTable(each);
        const QueryResult loaded = load();
        EXPECT_EQ(loaded.value(0, 0), each.expected);
        if (const auto verbatim = loaded.rows->verbatim(0, 0))
            EXPECT_EQ(fromUtf8(verbatim->text), each.expected.description());

        const SchemaInfo schema = wait(database.engine->fetchSchema());
        PendingChanges changes(*schema.find(database.schema(), "t"), loaded, GetParam(), true);
        ASSERT_TRUE(changes.setValue(0, 1, loaded.value(0, 0)));
        EXPECT_EQ(failureOf([&] { wait(database.engine->executeTransaction(changes.buildStatements())); }), "");

        const QueryResult saved = load();
        EXPECT_EQ(saved.value(0, 1), each.expected);
        EXPECT_EQ(saved.value(1, 1), Value::null());
    }
}

}
