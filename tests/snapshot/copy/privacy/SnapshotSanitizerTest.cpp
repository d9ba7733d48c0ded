/*
 * Checks what the sanitizer puts in place of column values, with columns of a real PostgreSQL
 * server. A list of cases becomes one table with a column per case and a single row of originals,
 * and the sanitizer derives each substitute from a key, the column's rule and its original. Two
 * tests insert the substitutes and read them back, so that the server judges whether they fit.
 * Refusals, NULLs and dates that cannot be shifted are checked without inserting, and the last
 * test builds linked tables of its own.
 */
#include "snapshot/copy/privacy/SnapshotSanitizer.h"

#include "SchemaOnServer.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "model/editing/SQLMutationBuilder.h"

#include <QRegularExpression>

namespace {

using Rule = SnapshotSanitizationRule;

/// It moves dates a week ahead.
const QByteArray fixedKey(32, 'k');

struct Case {
    // Goes into CREATE TABLE as it stands, so a constraint such as NOT NULL may follow the type.
    QString type;
    Rule rule;
    /// As SQL.
    QString original;
    // A pattern, the exact text, a beginning or the reason in a failure message, depending on the
    // test; the test of NULLs leaves it out.
    QString expected;
};

/// A table with one column for each case, and one row of originals.
class CaseTable {
public:
    explicit CaseTable(const QList<Case> &cases) : m_server(setUp(cases))
    {
        // The number of rules so far numbers the column: the first case gets c0, the next c1.
        // setUp() counts the same way, and if the two came apart, a rule would meet another case's
        // column.
        for (const Case &each : cases)
            m_rules.insert({ m_table, columnName(m_rules.size()) }, each.rule);
        m_originals = rows("SELECT * FROM cases")->values(0);
    }

    DatabaseValue substitute(qsizetype column, const QByteArray &key) const
    {
        const SnapshotSanitizer sanitizer(key, m_rules, m_server.graph, m_server.tables);
        // Columns are listed in the order of the table, so the index of the case finds both the
        // column and its original. Rule::safeToPreserve would give an empty function with nothing
        // to call, so it does not suit a case.
        return sanitizer.substitution(m_table, m_server.graph.tables[m_table].columns[column])(m_originals[column]);
    }

    /// Inserts the substitutes under each key, and gives them as the server then has them.
    QStringList stored(qsizetype column, const QList<QByteArray> &keys) const
    {
        QStringList tuples;
        // One tuple per key lets a single INSERT try them all. The other columns are left NULL, so
        // a table that has a NOT NULL case cannot be used with this method.
        for (const QByteArray &key : keys)
            tuples << '(' + SQLMutationBuilder(DatabaseType::postgresql).literal(substitute(column, key)) + ')';
        // format() writes a value by its type's own output function, which keeps the padding of
        // char(3), where a cast to text would strip it. Both texts go in by one arg() call, so a
        // "%1" inside a substitute would not be filled in.
        const auto inserted = rows(QString("INSERT INTO cases (%1) VALUES %2 RETURNING format('%s', %1)")
                                       .arg(columnName(column), tuples.join(", ")));
        QStringList texts;
        for (qsizetype row = 0; row < inserted->count(); ++row)
            texts << inserted->value(row, 0).description();
        return texts;
    }

private:
    static QString columnName(qsizetype place) { return 'c' + QString::number(place); }

    static QString setUp(const QList<Case> &cases)
    {
        QStringList columns, originals;
        for (const Case &each : cases) {
            columns << columnName(columns.size()) + ' ' + each.type;
            originals << each.original;
        }
        // The extensions go into a schema off the search path, so a case has to write
        // extensions.citext in full. The raw string ends with the opening parenthesis of the
        // table, and the columns follow it.
        return R"(CREATE SCHEMA extensions; CREATE EXTENSION citext SCHEMA extensions;
                  CREATE DOMAIN mailbox AS extensions.citext CHECK (VALUE LIKE '%@%');
                  CREATE DOMAIN code AS varchar(6); CREATE DOMAIN sku AS code; CREATE DOMAIN moment AS timestamp;
                  CREATE DOMAIN amount AS numeric(4,-2); CREATE DOMAIN id AS uuid; CREATE DOMAIN user_id AS id;
                  CREATE TYPE mood AS ENUM ('good'); CREATE EXTENSION hstore SCHEMA extensions;
                  CREATE TYPE pair AS (a int, b text, c point);
                  CREATE DOMAIN own_pair AS pair;
                  CREATE TABLE cases ()"
            + columns.join(", ") + "); INSERT INTO cases VALUES (" + originals.join(", ") + ')';
    }

    std::shared_ptr<const ResultRows> rows(const QString &sql) const
    {
        auto &engine = static_cast<PostgreSQLEngine &>(*m_server.engine);
        // Makes timestamptz come back with "+00" whatever the server's own zone is, as the cases
        // expect. The setting lasts for the session and is simply repeated before each query.
        wait(engine.executeCommand("SET TimeZone = 'UTC'"));
        return wait(engine.queryPreservingNumerics(sql)).rows;
    }

    const SnapshotTableID m_table = publicTable("cases");
    // Members are initialized from top to bottom, and the constructor's body runs last, so the
    // table exists by the time its row is read.
    SchemaOnServer m_server;
    SnapshotSanitizationRules m_rules;
    QList<DatabaseValue> m_originals;
};

TEST(SnapshotSanitizer, WritesWhatRealColumnsAccept)
{
    const QString email = "'a@b'", phone = "'+1 (415) 555-0132'", ip = "'10.1.2.3'", ipv6 = "'fe80::1'";
    const QString day = R"(2000-01-\d\d)", time = R"(\d\d:\d\d:\d\d)", token = "[0-9a-f]{16}";
    // Before the version digit 4 come 8 + 1 + 4 + 1 = 14 characters, and after the variant digit a
    // come 3 + 1 + 12 = 16.
    const QString uuid = "'11111111-1111-1111-1111-111111111111'", randomUUID = ".{14}4...-a.{16}";
    // Many widths sit where the form has to change. "user_", 12 digits and "@example.test" make 5
    // + 12 + 13 = 30, so varchar(29) gets 22 digits and "@e.test" instead. "redacted_" with 16
    // digits fills 25, so varchar(24) falls back to "r_". A phone number in text keeps its count
    // of digits: 11 become "000" and 8 more.
    const QList<Case> cases {
        { "varchar(30)", Rule::fakeEmail, email, "user_[0-9a-f]{12}@example.test" },
        { "mailbox", Rule::fakeEmail, email, "user_.*" },
        { "extensions.citext", Rule::fakeEmail, email, "user_.*" },
        { "varchar(29)", Rule::fakeEmail, email, "[0-9a-f]{22}@e.test" },
        { "char(8)", Rule::fakeEmail, email, ".@e.test" },
        { "code", Rule::fakeEmail, email, "..@e.t" },
        { "sku", Rule::fakeEmail, email, "..@e.t" },
        { "varchar(3)", Rule::fakeEmail, email, ".@e" },
        { "varchar(2)", Rule::fakeEmail, "'a'", "[0-9a-f]{2}" },
        { "name", Rule::fakeName, "'Ada'", "Person_[0-9a-f]{10}" },
        { "varchar(16)", Rule::fakeName, "'Ada'", "P_[0-9a-f]{14}" },
        { "char(3)", Rule::fakeName, "'Ada'", "[0-9a-f]{3}" },
        { "text", Rule::fakePhone, phone, R"(000\d{8})" },
        { "text", Rule::fakePhone, "'none'", R"(000\d{4})" },
        { "varchar(4)", Rule::fakePhone, "'110'", R"(0\d{3})" },
        { "char", Rule::fakePhone, "'x'", R"(\d)" },
        { "smallint", Rule::fakePhone, "110", R"(\d{1,4})" },
        { "bigint", Rule::fakePhone, "4155550132", R"(\d{1,7})" },
        { "numeric(10)", Rule::fakePhone, "4155550132", R"(\d{10})" },
        { "inet", Rule::fakeIPAddress, ip, R"(198\.1[89]\.\d+\.\d+)" },
        { "cidr", Rule::fakeIPAddress, "'fe80::/64'", "2001:db8::[0-9a-f:]*/128" },
        { "varchar(8)", Rule::fakeIPAddress, ip, R"(0\.0\.0\.[1-9])" },
        { "varchar(7)", Rule::fakeIPAddress, ipv6, "::[1-9a-f]" },
        { "varchar(25)", Rule::redact, email, "redacted_" + token },
        { "varchar(24)", Rule::redact, email, "r_" + token },
        { "varchar(9)", Rule::redact, email, "r_[0-9a-f]{7}" },
        { "char(8)", Rule::redact, email, R"([\w-]{8})" },
        { "smallint", Rule::redact, "-1", R"(\d{1,5})" },
        { "bigint", Rule::redact, "-1", R"(\d+)" },
        { "oid", Rule::redact, "1", R"(\d+)" },
        { "real", Rule::redact, "'NaN'", R"(\d.*)" },
        { "numeric", Rule::redact, "1.5", R"(\d+)" },
        { "numeric(5,2)", Rule::redact, "1.5", R"([1-9]\d\d\.\d\d)" },
        { "numeric(3,5)", Rule::redact, "0", R"(0\.00[1-9]\d\d)" },
        { "numeric(2,-3)", Rule::redact, "0", R"([1-9]\d000)" },
        { "numeric(100)", Rule::redact, "0", R"(\d{100})" },
        { "amount", Rule::redact, "0", R"(\d{4}00)" },
        { "uuid", Rule::redact, uuid, randomUUID },
        { "user_id", Rule::redact, uuid, randomUUID },
        { "boolean", Rule::redact, "true", "f" },
        { "bytea", Rule::redact, R"('\x00ff')", R"(\\x[0-9]{32})" },
        { "json", Rule::redact, "'[1]'", R"(\{"redacted": ?")" + token + R"("\})" },
        { "jsonb", Rule::redact, "'[1]'", R"(\{"redacted": ")" + token + R"("\})" },
        { "xml", Rule::redact, "'<a/>'", "<redacted>" + token + "</redacted>" },
        { "tsvector", Rule::redact, "'secret words'", "'redacted_" + token + "'" },
        { "inet", Rule::redact, ipv6, "2001:db8::.*" },
        { "macaddr", Rule::redact, "'08:00:2b:01:02:03'", "02(:[0-9a-f]{2}){5}" },
        { "macaddr8", Rule::redact, "'08:00:2b:01:02:03:04:05'", "02(:[0-9a-f]{2}){7}" },
        { "date", Rule::redact, "'1990-05-06'", day },
        { "time(0)", Rule::redact, "'10:00'", time },
        { "timetz", Rule::redact, "'10:00+02'", time + ".*" },
        { "timestamp(3)", Rule::redact, "'1990-05-06'", day + ' ' + time },
        { "timestamptz", Rule::redact, "'1990-05-06'", day + ' ' + time + R"(\+00)" },
        { "text[]", Rule::redact, "'{a,b}'", R"(\{redacted_)" + token + R"(\})" },
        { "varchar(10)[]", Rule::redact, "'{a,b}'", R"(\{r_.{8}\})" },
        { "smallint[]", Rule::redact, "'{1,2}'", R"(\{\d+\})" },
        { "numeric(4,1)[]", Rule::redact, "'{1,2}'", R"(\{\d{3}\.\d\})" },
        { "uuid[]", Rule::redact, "'{}'", R"(\{)" + randomUUID + R"(\})" },
        { "boolean[]", Rule::redact, "'{t}'", R"(\{f\})" },
        { "inet[]", Rule::redact, "'{10.1.2.3}'", R"(\{198\.1[89]\.\d+\.\d+\})" },
        { "money", Rule::redact, "1.5", R"(.*[1-9].*\.\d\d)" },
        { "extensions.hstore", Rule::redact, "'a=>b'", R"("redacted"=>")" + token + '"' },
        // Any day within two weeks but the original's.
        { "date", Rule::shiftDate, "'2024-03-15'", "2024-03-(?!15)[0-2].*" },
        { "timestamp", Rule::shiftDate, "'2024-03-15 23:59:59.999999'", "2024-03-(?!15)[0-2]. 23:59:59" },
        { "timestamptz", Rule::shiftDate, "'2024-03-15 12:00+02'", R"(2024-03-(?!15)[0-2]. 10:00:00\+00)" },
    };
    QList<QByteArray> keys;
    // Sixty keys give each column sixty substitutes, so a form that fits only by luck, such as a
    // number that can outgrow smallint, is likely to show.
    for (int number = 0; number < 60; ++number)
        keys << QByteArray(32, char(number));

    const CaseTable table(cases);
    for (qsizetype column = 0; column < cases.size(); ++column) {
        const Case &each = cases[column];
        SCOPED_TRACE((each.type + ' ' + rawValue(each.rule.kind)).toStdString());
        QStringList stored;
        ASSERT_EQ(failureOf([&] { stored = table.stored(column, keys); }), "");
        // The list equals its filtered self only if no text was dropped. Without anchoring,
        // "[0-9a-f]{2}" would also accept a longer text that contains two such digits.
        EXPECT_EQ(stored.filter(QRegularExpression(QRegularExpression::anchoredPattern(each.expected))), stored);
        // A redacted boolean is false under each key, alone or in an array, so it cannot vary.
        if (!each.type.startsWith("boolean"))
            EXPECT_GT(QSet(stored.begin(), stored.end()).size(), 1) << "the key makes no difference";
    }
}

// The expected texts are exact, so a change in how key and original become digits shows here even
// if the results still fit their columns. Substitutes made before and after such a change would no
// longer match.
TEST(SnapshotSanitizer, GivesTheSameSubstitutesWheneverTheKeyIsTheSame)
{
    // A timestamp with an offset in a text column is moved in UTC: 01:00+02 on 28 February 2024 is
    // 23:00 on the 27th, and seven days later, past the 29th, it is 23:00 on 5 March.
    const QList<Case> cases {
        { "text", Rule::fakeEmail, "'ada@corp.org'", "user_de6030005b0a@example.test" },
        { "text", Rule::fakeName, "'ada@corp.org'", "Person_faae32603b" },
        { "text", Rule::redact, "'ada@corp.org'", "redacted_c2769ab3d109c1d1" },
        { "text", Rule::fakePhone, "'+1 (415) 555-0132'", "00087157338" },
        { "inet", Rule::fakeIPAddress, "'10.1.2.3'", "198.18.248.196" },
        { "inet", Rule::fakeIPAddress, "'fe80::1'", "2001:db8::89c1:e5c0" },
        { "integer", Rule::redact, "42", "791701118" },
        { "numeric(5,2)", Rule::redact, "1.5", "382.68" },
        { "uuid", Rule::redact, "'11111111-1111-1111-1111-111111111111'", "24be2880-bafd-4d50-a24b-e2880bafd5d5" },
        { "bytea", Rule::redact, R"('\x00ff')", R"(\x)" + QByteArray("cdf0dd3bb48addc9").toHex() },

        { "date", Rule::shiftDate, "'2024-02-28'", "2024-03-06" },
        { "moment", Rule::shiftDate, "'2024-03-28 02:30:00.25'", "2024-04-04 02:30:00" },
        { "text", Rule::shiftDate, "'2024-12-28'", "2025-01-04" },
        { "text", Rule::shiftDate, "'2024-02-28 01:00:00+02'", "2024-03-05T23:00:00Z" },
        { "text", Rule::shiftDate, "'2024-02-28T22:00:00.5-03:30'", "2024-03-07T01:30:00Z" },
        { "timestamp", Rule::shiftDate, "'infinity'", "2000-01-26 05:59:23" },

        { "text", Rule::fakePhone, "''", "" },
        { "char(3)", Rule::redact, "''", "   " },
        { "text", { Rule::placeholder, "n/a" }, "''", "n/a" },
        { "varchar(2)", { Rule::placeholder, "😀😀😀" }, "'a'", "😀😀" },
        { "char(2)[]", { Rule::placeholder, "{ab,cd}" }, "'{a}'", "{ab,cd}" },
        { "jsonb", { Rule::placeholder, "{}" }, "'[1]'", "{}" },
        { "mood", { Rule::placeholder, "good" }, "'good'", "good" },

        { "interval", Rule::redact, "'1 day'", "01:00:00" },
        { "daterange", Rule::redact, "'[2024-01-01,2024-02-01)'", "empty" },
        { "point", Rule::redact, "'(1,2)'", "(0,0)" },
        { "line", Rule::redact, "'{1,2,3}'", "{1,0,0}" },
        { "lseg", Rule::redact, "'((1,2),(3,4))'", "[(0,0),(0,0)]" },
        { "box", Rule::redact, "'((1,2),(3,4))'", "(0,0),(0,0)" },
        { "path", Rule::redact, "'((1,2),(3,4))'", "((0,0))" },
        { "polygon", Rule::redact, "'((1,2),(3,4))'", "((0,0))" },
        { "circle", Rule::redact, "'<(1,2),3>'", "<(0,0),0>" },

        { "pair", Rule::redact, R"(ROW(1, 'x, "y" \,', NULL))", "(,,)" },
        { "own_pair", Rule::redact, "ROW(1, '', '(2,3)')", "(,,)" },
        { "pair[]", Rule::redact, "ARRAY[ROW(1, 'x', NULL)::pair]", "{}" },
        { "jsonb[]", Rule::redact, "ARRAY['[1]'::jsonb]", "{}" },
        { "timestamp[]", Rule::shiftDate, "'{2024-01-01}'", "{}" },
    };
    // The placeholder of three emoji is cut to two for varchar(2), so the limit counts characters
    // and not the UTF-16 units of QString, of which each emoji takes two.
    const CaseTable table(cases);
    for (qsizetype column = 0; column < cases.size(); ++column)
        EXPECT_EQ(table.stored(column, { fixedKey }).value(0), cases[column].expected) << cases[column].original;
}

TEST(SnapshotSanitizer, RedactsADateThatItCannotShift)
{
    // Dates that cannot be moved are replaced like redacted ones, by a day in January 2000, and
    // are not kept. Seven days after 9999-12-31 the year would need a fifth digit.
    QList<Case> cases { { "date", Rule::shiftDate, "'0044-03-15 BC'", "2000-01-" },
                        { "date", Rule::shiftDate, "'9999-12-31'", "2000-01-" } };
    // None of these is a valid plain date or a valid timestamp with an offset: the first lacks the
    // offset, and others name a 30 February or an hour 25. They are redacted as ordinary text.
    for (const QString text : { "2024-02-28 10:00:00", "2024-02-30", "2024-02-28 25:00:00Z", "2024-02-28 1", "May 6" })
        cases.append({ "text", Rule::shiftDate, '\'' + text + '\'', "redacted_" });
    const CaseTable table(cases);
    // Only the beginning is compared, because the rest depends on the key.
    for (qsizetype column = 0; column < cases.size(); ++column)
        EXPECT_TRUE(table.substitute(column, fixedKey).description().startsWith(cases[column].expected)) << column;
}

TEST(SnapshotSanitizer, RefusesAValueThatItCannotReplace)
{
    const QList<Case> cases {
        { "mood", Rule::fakeName, "'good'", "enum values are schema-defined and cannot use fakeName" },
        { "integer", Rule::fakeEmail, "1", "rule fakeEmail is incompatible with PostgreSQL type integer" },
        { "varchar(40)[]", Rule::fakeEmail, "'{a}'",
          "rule fakeEmail is incompatible with PostgreSQL type character varying(40)[]" },
        { "bit(3)", Rule::redact, "'101'", "PostgreSQL type bit(3) has no safe deterministic redaction encoder" },
    };
    const CaseTable table(cases);
    for (qsizetype column = 0; column < cases.size(); ++column) {
        // The message spells types as the server does, so the case with varchar(40)[] expects
        // "character varying(40)[]".
        EXPECT_EQ(failureOf([&] { table.substitute(column, fixedKey); }),
                  QString("Cannot safely sanitize public.cases.c%1: %2.").arg(column).arg(cases[column].expected));
    }
}

TEST(SnapshotSanitizer, WritesNullOnlyWhereItWasOrIsAllowed)
{
    // An original that is NULL stays NULL: the integer column passes although fakeEmail cannot
    // serve an integer, and the placeholder does not fill the gap.
    const CaseTable table({ { "text", Rule::null, "''" },
                            { "integer", Rule::fakeEmail, "NULL" },
                            { "text", { Rule::placeholder, "n/a" }, "NULL" },
                            { "text NOT NULL", Rule::null, "'a'" } });
    for (const int column : { 0, 1, 2 })
        EXPECT_EQ(table.substitute(column, fixedKey), DatabaseValue::null()) << column;
    // Nothing is inserted here, so the failure is the sanitizer's own and comes before the server
    // could object.
    EXPECT_EQ(failureOf([&] { table.substitute(3, fixedKey); }),
              "Cannot sanitize public.cases.c3 as NULL because the database column is NOT NULL.");
}

TEST(SnapshotSanitizer, KeepsColumnsOfDifferentLengthsJoinable)
{
    // One address has to come out alike in users, members and invites, whatever each column could
    // hold by itself. The column of unplanned is narrower than these but is not among the planned
    // tables, so it must not shorten the others.
    const SchemaOnServer server(R"(
        CREATE TABLE users (email varchar(20) PRIMARY KEY);
        CREATE TABLE members (email varchar(40) PRIMARY KEY REFERENCES users);
        CREATE TABLE invites (email text REFERENCES members);
        CREATE TABLE unplanned (email varchar(5) REFERENCES users))");
    const QSet planned { publicTable("users"), publicTable("members"), publicTable("invites") };
    // The returned function is called after its sanitizer is gone, so it has to carry what it
    // needs. Only the table asked for has a rule, yet the limit on length still comes from the
    // related columns.
    const auto substitution = [&](const SnapshotTableID &table, Rule rule) {
        const SnapshotSanitizer sanitizer(fixedKey, { { { table, "email" }, rule } }, server.graph, planned);
        return sanitizer.substitution(table, server.graph.tables[table].columns.first());
    };

    for (const SnapshotTableID &table : planned) {
        // 13 digits and the 7 characters of "@e.test" fill the 20 of users, the narrowest planned
        // column.
        EXPECT_EQ(substitution(table, Rule::fakeEmail)(DatabaseValue::text("ada@corp.org")).description(),
                  "de6030005b0a4@e.test");
        // An empty function stands for a value that stays as it is.
        EXPECT_FALSE(substitution(table, Rule::safeToPreserve));
    }
}

}
