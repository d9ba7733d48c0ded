/*
 * Runs LocalSnapshotExecutor between two real PostgreSQL databases and checks what arrives in the
 * second one. Copy is the fixture: its constructor makes the databases, review() plans from a root
 * row and fills in rules, start() opens sessions and hands back the running copy, and run() does
 * both and waits. Tests change rows, limits, rules or logins before the step that reads them, so
 * the order of these calls decides what the copy sees. The earlier tests look at values, keys,
 * sequences and triggers, the later ones at refusals, locks, a lost connection and a stop.
 */
#include "snapshot/copy/planning/LocalSnapshotExecutor.h"

#include "SnapshotSource.h"
#include "snapshot/copy/privacy/SensitiveColumns.h"
#include "support/CuttingRelay.h"

#include <QProcess>

using namespace PostgreSQLServer;
using Rule = SnapshotSanitizationRule;

namespace {

QList<SensitiveColumnCandidate> reviewedColumns(const SchemaRelationshipGraph &graph, const LocalSnapshotPlan &plan)
{
    // The second call is given what the first one found, so that both lists together cover
    // suspected and unsuspected columns. The executor refuses a plan with a column that lacks a
    // rule, which is why the unsuspected ones are needed too.
    const QList<SensitiveColumnCandidate> sensitive = detectSensitiveColumns(graph, plan.tableIDs());
    return sensitive + unsuspectedColumns(graph, plan.tableIDs(), sensitive);
}

/// Two databases of one schema, of which the source holds rows.
struct Copy {
    // The schema goes to both databases, the rows to the source alone, because the executor
    // refuses a destination table that already holds rows. Statements inside the schema text that
    // insert rows therefore run on both sides.
    Copy(const QString &schema, const QString &rows)
        : source(createDatabase(schema + ';' + rows)),
          destination(createDatabaseOnSecondServer(schema))
    {
        // A destination marked as staging is refused, as a case further down shows.
        destination.connection.environment = ConnectionEnvironment::local;
    }

    /// Keeps every column that has no rule yet.
    void review(const SnapshotRoot &root)
    {
        // Uses the limits and the login of this moment, so a test has to change them before it
        // calls this.
        const LocalSnapshotPlanner planner = plannerFor(source, limits);
        plan = wait(planner.plan({ root }));
        // A rule that a test has set beforehand is looked up and written back unchanged. The rest
        // become safeToPreserve, which the executor accepts as a decision, unlike preserve.
        for (const SensitiveColumnCandidate &candidate : reviewedColumns(planner.graph, plan))
            rules.insert(candidate.id, rules.value(candidate.id, Rule::safeToPreserve));
    }

    // Opens new sessions on each call, so database settings and logins changed since the review
    // take effect. The executor is a local that is gone when this returns, while the future may
    // still be running. Whatever execute() goes on with must therefore not hang on that object.
    QFuture<LocalSnapshotExecutionResult> start(std::stop_token stop = {})
    {
        const auto from = connectedEngine(source);
        const auto to = connectedEngine(destination);
        const auto watcher = connectedEngine(source);
        engines = { from, to, watcher };
        // The schemas are fetched here and not taken from the review, so a column dropped from the
        // destination in between is noticed.
        const SnapshotSchemas schemas = wait(fetchSnapshotSchemas(from, to));
        // With a batch size of 2, even the few rows of these tests are spread over several
        // batches.
        const LocalSnapshotExecutor executor {
            from,   to, schemas.source, schemas.destination, destination.connection, limits, { .insertBatchSize = 2 },
            watcher
        };
        return executor.execute(plan, rules, QByteArray(32, 'k'), stop);
    }

    LocalSnapshotExecutionResult run(const SnapshotRoot &root)
    {
        review(root);
        return wait(start());
    }

    QString copied(const QString &sql) const { return query(destination, sql); }

    // Since the sessions in engines outlive the run, a transaction that was neither committed nor
    // rolled back still shows up on the server. The trailing % also matches "idle in transaction
    // (aborted)", the state after a failed statement.
    bool isAnyTransactionOpen() const
    {
        const QString open = "SELECT count(*) FROM pg_stat_activity "
                             "WHERE datname = current_database() AND state LIKE 'idle in transaction%'";
        return query(source, open) != "0" || copied(open) != "0";
    }

    TestDatabase source;
    TestDatabase destination;
    // Both review() and start() pass these on, to the planner and to the executor.
    SnapshotPlanningLimits limits;
    // Stays as review() made it, even if a test changes the source rows before start().
    LocalSnapshotPlan plan;
    // Entries made before review() survive it; entries changed after it are what start() uses.
    SnapshotSanitizationRules rules;
    /// Of the last run. They stay open, as a caller's do.
    QList<std::shared_ptr<PostgreSQLEngine>> engines;
};

/// As `pg_dump` writes it.
QString dump(const TestDatabase &database)
{
    QProcess process;
    process.start("pg_dump", { "--dbname", conninfo(database) });
    // The -1 waits without a time limit. If pg_dump cannot be started, waitForFinished() returns
    // false and the check fails as well.
    EXPECT_TRUE(process.waitForFinished(-1) && process.exitCode() == 0) << process.readAllStandardError().toStdString();
    return QString::fromUtf8(process.readAllStandardOutput());
}

SnapshotColumnID column(const QString &table, const QString &name) { return { { "public", table }, name }; }

// ALTER DATABASE ... SET reaches sessions that connect later, not those already open. That suits
// start(), which connects anew.
QString setForDatabase(const TestDatabase &database, const QStringList &settings)
{
    QString sql;
    for (const QString &setting : settings)
        sql += "ALTER DATABASE " + database.connection.database + " SET " + setting + ';';
    return sql;
}

/// From now on the copy reads as a login that waits a second for each row of the table.
void slowDown(Copy &copy, const QString &table)
{
    // The role is named after the test's database, because roles belong to the whole server and
    // tests would otherwise collide.
    const QString reader = copy.source.connection.database;
    // Row level security does not bind a superuser or the owner of the table, so the delay needs a
    // login that is neither. The policy hides nothing: pg_sleep() returns a value that is not
    // null, so a row passes after its second.
    query(copy.source,
          QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO %1;"
                  "ALTER TABLE %2 ENABLE ROW LEVEL SECURITY;"
                  "CREATE POLICY slow ON %2 USING (pg_sleep(1) IS NOT NULL)")
              .arg(reader, table));
    // A TestDatabase copied from copy.source before this line, or an engine connected before it,
    // keeps the owner's login. Tests rely on that to alter the table meanwhile.
    copy.source.connection.user = reader;
}

// Tells whether exactly one session of this login sleeps inside a SELECT. It has to be asked with
// the login that slowDown() set, since the query compares with current_user.
bool isWaitingForRow(const TestDatabase &source)
{
    return query(source,
                 "SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND usename = current_user "
                 "AND query LIKE 'SELECT%'")
        == "1";
}

// Orders hang on users by buyer. The unique code and the nullable weight are there for the cases
// that break a constraint or put in NaN.
constexpr auto shopSchema = R"(
    CREATE TABLE users (id int PRIMARY KEY, email text NOT NULL);
    CREATE TABLE orders (id int PRIMARY KEY, buyer int REFERENCES users, code text UNIQUE, weight float8))";
// User 1 has orders 1 to 3 and user 2 has order 4. A copy that starts from user 1 thus takes 1 + 3
// = 4 rows, the total that several tests expect.
constexpr auto shopRows = R"(
    INSERT INTO users VALUES (1, 'ada@real.org'), (2, 'bob@real.org');
    INSERT INTO orders VALUES (1, 1, 'a'), (2, 1, 'b'), (3, 1, 'c'), (4, 2, 'd'))";

}

TEST(LocalSnapshotExecutor, CopiesEveryTypeExactlyWhateverTheSessionsSettings)
{
    Copy copy(R"(
        CREATE TYPE mood AS ENUM ('ok', 'it''s "bad"');
        CREATE TYPE pair AS (a int, b text);
        CREATE DOMAIN year AS int CHECK (VALUE > 1900);
        CREATE TABLE "All ""Types" (id bigint PRIMARY KEY, parent bigint REFERENCES "All ""Types", "a ""b" text,
            exact numeric, single real, double float8, cash money, flag bool, bytes bytea, day date, moment timestamp,
            zoned timestamptz, span interval, plain json, packed jsonb, page xml, uid uuid, numbers int[], texts text[],
            blobs bytea[], mood mood, pair pair, year year, padded char(4), bits varbit, net inet, period tstzrange,
            words tsvector, spot point, twice bigint GENERATED ALWAYS AS (id % 7) STORED))",
              R"(
        INSERT INTO "All ""Types" VALUES (1, NULL, E'\uFEFFit''s \\''); DROP TABLE x; --\n%1 😀',
            12345678901234567890.12345678901234567890, 0.1, 0.1::float8 + 0.2, 1234.56, true, '\x00ff5c27', '2024-03-04',
            '2024-03-31 02:30:00.999999', '2024-10-27 02:30:00.000001+02', '-1 year 2 days -03:04:05.6',
            '{"b": 1,  "a": "\u0000", "b": 2}', '{"k": [1.10, null]}', '<a>b</a>', gen_random_uuid(), '[0:1]={1,NULL}',
            '{"a,b","\\",""}', ARRAY['\x5c00'::bytea], 'it''s "bad"', (1, 'x "y"'), 2006, 'ab', '101', '10.0.0.1/8',
            '[2024-01-02,2024-02-01)', 'fat:2 cat', '(0.1,1e-300)');
        INSERT INTO "All ""Types" (id, parent, "a ""b", exact, single, double, bytes, day, plain) VALUES
            (-9223372036854775808, 1, '', 'NaN', '-0', 1.7976931348623157e308, '', 'infinity', 'null'),
            (2, 1, NULL, NULL, NULL, NULL, NULL, '0044-03-15 BC', NULL))");
    const QString everything = R"(SELECT string_agg(t::text, E'\n' ORDER BY id) FROM "All ""Types" t)";
    // Read before the settings below, so that this text is in the server's usual formats.
    const QString original = query(copy.source, everything);
    // Each of these would spoil a copy that goes by plain text output. With extra_float_digits at
    // -3, for instance, 0.1 + 0.2 is printed as 0.3 and no longer as 0.30000000000000004.
    query(copy.source,
          setForDatabase(copy.source,
                         { "DateStyle = 'SQL, DMY'", "IntervalStyle = sql_standard", "TimeZone = 'Europe/Berlin'",
                           "bytea_output = escape", "extra_float_digits = -3" }));
    // The destination reads its input differently too: backslashes in ordinary literals become
    // escapes, and signs in intervals are understood in another way.
    copy.copied(
        setForDatabase(copy.destination, { "standard_conforming_strings = off", "IntervalStyle = sql_standard" }));

    const LocalSnapshotExecutionResult result = copy.run(rowOf("All \"Types"));

    // Row 1 is the root, and the other two rows name it as their parent.
    EXPECT_EQ(result.totalRows, 3);
    // Takes back the destination's two settings for this query, so both texts are written in the
    // same format.
    EXPECT_EQ(copy.copied("SET IntervalStyle = postgres; SET standard_conforming_strings = on;" + everything),
              original);
}

TEST(LocalSnapshotExecutor, FollowsIntegersThatPointToAKeyWithDecimals)
{
    // The key reads 2.00 where the references read 2, so matching rows by their text would fail.
    // The keys 2.50 and 99999999999999999999 go further: no bigint can hold them.
    Copy copy("CREATE TABLE accounts (id numeric(22,2) PRIMARY KEY, parent bigint REFERENCES accounts);"
              "CREATE TABLE bookings (id int PRIMARY KEY, account int REFERENCES accounts)",
              "INSERT INTO accounts VALUES (1, NULL), (2, 1), (2.5, 2), (99999999999999999999, 2);"
              "INSERT INTO bookings VALUES (1, 1), (2, 2)");

    copy.run(rowOf("accounts", 2));

    // Row 2 brings along its parent 1 and its two children.
    EXPECT_EQ(copy.copied("SELECT string_agg(id::text, ' ' ORDER BY id) FROM accounts"),
              "1.00 2.00 2.50 99999999999999999999.00");
    // Booking 2 belongs to the root. Booking 1 belongs to account 1, which came along merely as a
    // parent, and so its other children stay behind.
    EXPECT_EQ(copy.copied("SELECT string_agg(id::text, ' ') FROM bookings"), "2");
}

TEST(LocalSnapshotExecutor, SubstitutesStillJoinAndNoOriginalArrives)
{
    Copy copy(R"(CREATE TABLE users (id int PRIMARY KEY, email text UNIQUE, city text);
                 CREATE TABLE letters (id int PRIMARY KEY, recipient text REFERENCES users (email), body text))",
              R"(INSERT INTO users VALUES (1, 'ada@real.org', 'Paris');
                 INSERT INTO letters SELECT n, 'ada@real.org', 'real secret' FROM generate_series(1, 5) n)");
    // The column "city" gets no rule here, so review() keeps it. That lets the query below
    // recognise the row by 'Paris'.
    copy.rules = { { column("users", "email"), Rule::fakeEmail },
                   { column("letters", "recipient"), Rule::fakeEmail },
                   { column("letters", "body"), Rule::redact } };

    const LocalSnapshotExecutionResult result = copy.run(rowOf("users"));

    EXPECT_EQ(result.tables,
              (QList<SnapshotTablePlan> { { { "public", "letters" }, 5 }, { { "public", "users" }, 1 } }));
    // Casting both whole rows to text searches each of their columns for the original. The join
    // yields 5 if all letters got the very substitute that the user's email got.
    EXPECT_EQ(copy.copied("SELECT count(*) FROM users u JOIN letters l ON recipient = email "
                          "WHERE city = 'Paris' AND (u, l)::text NOT LIKE '%real%'"),
              "5");
    EXPECT_FALSE(copy.isAnyTransactionOpen());
}

TEST(LocalSnapshotExecutor, ADumpOfTheCopyHoldsNoPrivateValueAtTheSuggestedRules)
{
    // Each entry is a column with a telling name, a type and a value to look for in the dumps
    // later. The types vary because a substitute also has to fit into a bigint, a uuid or an
    // array.
    const struct {
        QString name, type, original;
    } columns[] {
        { "password_hash", "varchar(128)", "pbkdf2$real" },
        { "password_salt", "varchar(10)", "bE3XiWw=" },
        { "email_address", "citext NOT NULL UNIQUE", "ada@real.org" },
        { "phone_number", "varchar(25)", "697-555-0142" },
        { "mobile_no", "bigint", "4917012345678" },
        { "card_number", "varchar(25)", "33332664695310" },
        { "credit_card_no", "numeric(16)", "4111111111111111" },
        { "address_line1", "varchar(60)", "1970 Napa Ct." },
        { "postal_code", "varchar(15)", "98011" },
        { "home_city", "text", "Bothell" },
        { "national_id_number", "varchar(15)", "295847284" },
        { "login_id", "varchar(256)", "works/ken0" },
        { "ship_name", "text", "Vins et alcools" },
        { "birth_date", "date", "1969-01-29" },
        { "client_ip", "inet", "203.0.113.77" },
        { "backup_codes", "text[]", "{real-code}" },
        { "reset_token", "uuid", "11111111-2222-3333-4444-555555555555" },
        { "private_key", "bytea", "real bytes" },
        { "billing_address", "jsonb", R"({"to": "real street"})" },
        // Nothing is suggested for these, and the copy waits for a choice.
        { "attributes", "hstore", "a=>real" },
        { "survey", "xml", "<a>real</a>" },
        { "measures", "pair", "(7,real)" },
        { "bio", "text", "real story" },
        { "reason", "text", "real reason" },
        { "answer", "text", "real answer" },
    };
    // Turns password_hash into "passwordHash": the underscore and the letter after it are replaced
    // by the capital, until no underscore is left. The quotes are needed because PostgreSQL folds
    // unquoted names to lower case.
    const auto camel = [](QString name) {
        for (qsizetype place = 0; (place = name.indexOf('_')) >= 0;)
            name.replace(place, 2, name.mid(place + 1, 1).toUpper());
        return '"' + name + '"';
    };
    QString schema = "CREATE EXTENSION citext; CREATE EXTENSION hstore; CREATE TYPE pair AS (a int, b text);"
                     "CREATE TABLE people (id int PRIMARY KEY);";
    QString rows = "INSERT INTO people VALUES (1);";
    // Builds one table for each way of spelling, with the same types and values: password_hash,
    // "passwordHash" and passwordhash. What is suggested must not depend on underscores.
    for (const auto &[table, spelled] :
         { std::pair<QString, std::function<QString(QString)>> { "apart", [](QString name) { return name; } },
           { "humps", camel },
           { "folded", [](QString name) { return name.remove('_'); } } }) {
        // The key also refers to people, so that the root row there leads to the row in each of
        // the three tables.
        QStringList definitions { "id int PRIMARY KEY REFERENCES people" }, values { "1" };
        for (const auto &[name, type, original] : columns) {
            definitions << spelled(name) + ' ' + type;
            values << '\'' + original + '\'';
        }
        schema += "CREATE TABLE " + table + " (" + definitions.join(", ") + ");";
        rows += "INSERT INTO " + table + " VALUES (" + values.join(", ") + ");";
    }
    Copy copy(schema, rows);
    const LocalSnapshotPlanner planner = plannerFor(copy.source);
    // Plans by hand because review() would fill in safeToPreserve, while this test is about the
    // suggested rules.
    copy.plan = wait(planner.plan({ rowOf("people") }));
    for (const SensitiveColumnCandidate &candidate : reviewedColumns(planner.graph, copy.plan))
        copy.rules.insert(candidate.id, candidate.suggestedRule);

    const QString refusal = failureOf([&] { wait(copy.start()); });
    // The last six columns of the list are refused in each of the three tables, which makes 18
    // names in the message.
    EXPECT_EQ(refusal.count("public."), 3 * 6) << refusal;
    // Makes the choice that the refusal asked for. At this point preserve marks the columns that
    // had no other suggestion.
    for (SnapshotSanitizationRule &rule : copy.rules) {
        if (rule == Rule::preserve)
            rule = Rule::redact;
    }
    // One row in people and one in each of the three tables.
    EXPECT_EQ(wait(copy.start()).totalRows, 4);

    const QString dumpOfSource = dump(copy.source), dumpOfCopy = dump(copy.destination);
    for (const auto &[name, type, original] : columns) {
        // The search has to use the spelling of pg_dump, which writes bytea as hexadecimal digits
        // and puts quotes around the keys and values of an hstore.
        const QString written = type == "bytea" ? QString::fromLatin1(original.toUtf8().toHex())
            : name == "attributes"              ? R"("a"=>"real")"
                                                : original;
        // Finding the value three times in the source, once for each table, proves that it is
        // spelled as the dump spells it. Without this, the check on the copy could pass because of
        // a wrong search text.
        EXPECT_EQ(dumpOfSource.count(written), 3) << written;
        EXPECT_FALSE(dumpOfCopy.contains(written)) << written;
    }
}

TEST(LocalSnapshotExecutor, KeysThatTheServerTakesForEqualStayEqual)
{
    // citext ignores case, and char(30) pads with blanks that varchar(30) does not have, so equal
    // keys differ in their text. The extension lies in a schema outside the default search path,
    // where its operators are not found by their bare names.
    Copy copy(R"(CREATE SCHEMA elsewhere; CREATE EXTENSION citext SCHEMA elsewhere;
                 CREATE TABLE users (id int PRIMARY KEY, email elsewhere.citext UNIQUE, token char(30) UNIQUE,
                                     inviter elsewhere.citext REFERENCES users (email));
                 CREATE TABLE letters (id int PRIMARY KEY, recipient elsewhere.citext REFERENCES users (email),
                                       token varchar(30) REFERENCES users (token)))",
              R"(INSERT INTO users VALUES (3, 'Cy@real.org', 'c', NULL), (2, 'Bob@real.org', 'b', 'cy@real.org'),
                                          (1, 'Ada@real.org', 'a', 'BOB@real.org');
                 INSERT INTO letters VALUES (1, 'ada@REAL.org', NULL), (2, NULL, 'a'))");
    // Both sides of a foreign key carry the same rule; the executor refuses them otherwise.
    copy.rules = { { column("users", "email"), Rule::fakeEmail },
                   { column("users", "inviter"), Rule::fakeEmail },
                   { column("letters", "recipient"), Rule::fakeEmail },
                   { column("users", "token"), Rule::redact },
                   { column("letters", "token"), Rule::redact } };

    // Ada was invited by BOB, who is Bob, and he by cy, who is Cy, so all three users come. One
    // letter reaches Ada by email and the other by token. The run succeeds only if equal originals
    // got equal substitutes, since the destination checks the foreign keys.
    EXPECT_EQ(copy.run(rowOf("users")).tables,
              (QList<SnapshotTablePlan> { { { "public", "letters" }, 2 }, { { "public", "users" }, 3 } }));
}

TEST(LocalSnapshotExecutor, RowsOfInheritingTablesArriveOnceWhereTheyLay)
{
    // The second root is named through "payments", but its row lies in "bare", two levels further
    // down.
    for (const SnapshotRoot &root : { rowOf("users"), rowOf("payments", 3) }) {
        // A SELECT on "payments" also returns the rows of the tables that inherit from it, so a
        // row could be copied twice or end up in the wrong table. Moreover, "bare" has a column
        // that "payments" lacks and no foreign key of its own.
        Copy copy(R"(CREATE TABLE users (id int PRIMARY KEY);
                     CREATE TABLE payments (id int PRIMARY KEY, payer int REFERENCES users);
                     CREATE TABLE keyed (PRIMARY KEY (id), FOREIGN KEY (payer) REFERENCES users) INHERITS (payments);
                     CREATE TABLE middle () INHERITS (payments);
                     CREATE TABLE bare (PRIMARY KEY (id), extra int) INHERITS (middle))",
                  R"(INSERT INTO users VALUES (1), (2); INSERT INTO payments VALUES (1, 1);
                     INSERT INTO keyed VALUES (2, 1); INSERT INTO bare VALUES (3, 1, 7), (4, 2, 8))");
        // If this rule acted during the copy, payment 1 would land in "keyed".
        copy.copied("CREATE RULE divert AS ON INSERT TO payments DO INSTEAD INSERT INTO keyed VALUES (NEW.*)");

        copy.run(root);

        // tableoid names the table in which a row really lies. Payment 4 belongs to user 2 and
        // stays behind in both rounds.
        EXPECT_EQ(copy.copied("SELECT string_agg(tableoid::regclass || ':' || id, ' ' ORDER BY id) FROM payments"),
                  root.table.name == "users" ? "payments:1 keyed:2 bare:3" : "bare:3");
        EXPECT_EQ(copy.copied("SELECT extra FROM bare JOIN users ON users.id = payer"), "7");
        // 'O' is the ordinary enabled state, so the rule is in force after the copy.
        EXPECT_EQ(copy.copied("SELECT ev_enabled FROM pg_rewrite WHERE rulename = 'divert'"), "O");
    }
}

TEST(LocalSnapshotExecutor, AGeneratedColumnIsReplacedThroughWhatItIsComputedFrom)
{
    // The columns "lower" and "text" bear the names of a function and a type that the expression
    // uses. They are not among its sources, and the message below must name Login alone.
    Copy copy(R"(CREATE TABLE users (id int PRIMARY KEY, "Login" text, lower text, text text,
                     email text GENERATED ALWAYS AS (lower("Login") || '@id.org') STORED))",
              "INSERT INTO users VALUES (1, 'Ada')");
    copy.rules = { { column("users", "email"), Rule::fakeEmail } };

    // The rule stands on the computed column, which takes no inserted value. As Login is kept, the
    // email would be computed from the original again.
    EXPECT_EQ(failureOf([&] { copy.run(rowOf("users")); }),
              "Cannot safely sanitize public.users.email: the server computes it from columns that are kept (Login).");
    ASSERT_TRUE(copy.rules.contains(column("users", "Login"))) << "it is proposed for review";
    // The rule for the email stays in place. It is now met because the server computes the email
    // from a substitute.
    copy.rules[column("users", "Login")] = Rule::redact;
    wait(copy.start());
    EXPECT_EQ(copy.copied("SELECT email LIKE 'redacted%@id.org' FROM users"), "t");
}

TEST(LocalSnapshotExecutor, InsertsParentsFirstAndPassesCyclesThroughEmptyKeys)
{
    // The tables refer to each other, but the rows do not, because the shop's "featured" is empty.
    // Each category has the next one as its parent, and least(n + 1, 9) makes category 9 its own.
    // The rows must therefore go in backwards, 9 first and 1 last, across batches of two.
    Copy copy(R"(CREATE TABLE shops (id int PRIMARY KEY, featured int);
                 CREATE TABLE categories (id int PRIMARY KEY, shop int REFERENCES shops, parent bigint REFERENCES categories);
                 ALTER TABLE shops ADD FOREIGN KEY (featured) REFERENCES categories)",
              R"(INSERT INTO shops VALUES (1, NULL);
                 INSERT INTO categories SELECT n, 1, least(n + 1, 9) FROM generate_series(1, 9) n)");

    // Starts in the middle of the chain: 3 to 9 are found as parents and 1 as a child.
    copy.run(rowOf("categories", 2));

    EXPECT_EQ(copy.copied("SELECT string_agg(id || '>' || parent, ' ' ORDER BY id) FROM categories"),
              "1>2 2>3 3>4 4>5 5>6 6>7 7>8 8>9 9>9");
}

TEST(LocalSnapshotExecutor, TheNextInsertGetsFreeNumbers)
{
    // The columns cover the ways to draw a number: identity, serial, plain defaults, one that
    // counts down and one inside a text. "a" and "unused" share a sequence. As "ahead" stands at
    // 500 in the destination too, it must not be set back to the 70 in the row.
    Copy copy(
        R"(CREATE SEQUENCE unowned; CREATE SEQUENCE ahead; CREATE SEQUENCE invoices; CREATE SEQUENCE down INCREMENT -1;
                 SELECT setval('ahead', 500);
                 CREATE TABLE "Things" (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, "Serial" serial, first bigserial,
                     a int DEFAULT nextval('unowned'), b int DEFAULT nextval('ahead'), c int DEFAULT nextval('down'),
                     d text DEFAULT 'INV-' || nextval('invoices'), unused int DEFAULT nextval('unowned')))",
        R"(INSERT INTO "Things" OVERRIDING SYSTEM VALUE VALUES (40, 50, 1, 60, 70, -80, 'INV-90', NULL))");

    copy.run(rowOf("Things", 40));

    // Id 40 gives 41, -80 gives -81 and 'INV-90' gives INV-91. "ahead" goes on from 500 to 501,
    // not from 70 to 71. The shared sequence goes on from 60, so "a" takes 61 and "unused" takes
    // 62.
    EXPECT_EQ(copy.copied(R"(INSERT INTO "Things" AS t DEFAULT VALUES RETURNING t::text)"),
              "(41,51,2,61,501,-81,INV-91,62)");
}

namespace {

// The function welcome() fills profiles, and note() and audit() write into log whatever fires. An
// ALWAYS trigger fires even when session_replication_role is replica, and a REPLICA trigger fires
// only then, so that setting alone does not silence both. "Partly" is disabled on the partition
// but not on its parent, so the two states have to be restored separately. The event trigger
// notices DDL, including an ALTER TABLE that switches triggers off.
constexpr auto triggeredSchema = R"(
    CREATE TABLE users (id int PRIMARY KEY) PARTITION BY RANGE (id);
    CREATE TABLE few PARTITION OF users FOR VALUES FROM (0) TO (10);
    CREATE TABLE profiles (id int PRIMARY KEY REFERENCES users DEFERRABLE INITIALLY DEFERRED);
    CREATE TABLE log (entry text);
    CREATE FUNCTION welcome() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN INSERT INTO profiles VALUES (NEW.id); RETURN NEW; END';
    CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN INSERT INTO log VALUES (TG_NAME); RETURN NEW; END';
    CREATE TRIGGER welcome AFTER INSERT ON users FOR EACH ROW EXECUTE FUNCTION welcome();
    CREATE TRIGGER own AFTER INSERT ON few FOR EACH ROW EXECUTE FUNCTION note();
    CREATE TRIGGER "Partly" AFTER INSERT ON users FOR EACH ROW EXECUTE FUNCTION note();
    CREATE TRIGGER always BEFORE INSERT ON profiles EXECUTE FUNCTION note();
    CREATE TRIGGER replica BEFORE INSERT ON profiles EXECUTE FUNCTION note();
    ALTER TABLE few DISABLE TRIGGER "Partly";
    ALTER TABLE profiles ENABLE ALWAYS TRIGGER always, ENABLE REPLICA TRIGGER replica;
    CREATE FUNCTION audit() RETURNS event_trigger LANGUAGE plpgsql AS 'BEGIN INSERT INTO log VALUES (TG_TAG); END';
    CREATE EVENT TRIGGER "Audit" ON ddl_command_end EXECUTE FUNCTION audit();
    ALTER EVENT TRIGGER "Audit" ENABLE ALWAYS)";

}

TEST(LocalSnapshotExecutor, TriggersKeepQuietAndWorkAfterwards)
{
    // The first round uses the login that created everything. The second uses one that owns
    // profiles but not users: it cannot switch off the triggers on users, but may set
    // session_replication_role.
    for (const bool ownsUsers : { true, false }) {
        SCOPED_TRACE(ownsUsers);
        Copy copy(triggeredSchema, "INSERT INTO users VALUES (1)");
        if (!ownsUsers) {
            // Nobody but its owner could keep it quiet.
            copy.copied("DROP EVENT TRIGGER \"Audit\"");
            // Owning profiles matters because its ALWAYS trigger would fire in spite of that
            // setting. This runs before the login changes below, since the new role could not
            // grant itself these rights.
            copy.copied(QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT ALL ON users TO %1; "
                                "GRANT ALL ON log TO %1; GRANT SET ON PARAMETER session_replication_role TO %1; "
                                "ALTER TABLE profiles OWNER TO %1")
                            .arg(copy.destination.connection.database));
            copy.destination.connection.user = copy.destination.connection.database;
        }
        // Collects the state of the triggers in the database, including the internal ones that
        // enforce foreign keys, and then that of the event triggers. In the second round there are
        // none of the latter, and appending null leaves the array as it is.
        const QString modes = "SELECT array_agg(tgenabled ORDER BY oid) || (SELECT array_agg(evtenabled) "
                              "FROM pg_event_trigger) FROM pg_trigger";
        const QString modesBefore = copy.copied(modes);

        // If welcome() ran here, it would insert profile 1 a second time beside the copied one.
        copy.run(rowOf("users"));

        // Must be read before the insert below, which makes the triggers write to the log again.
        EXPECT_EQ(copy.copied("SELECT count(*) FROM log"), "0");
        EXPECT_EQ(copy.copied(modes), modesBefore);
        // Profile 1 was copied, and profile 2 comes from welcome(), which shows that the trigger
        // works again.
        EXPECT_EQ(copy.copied("INSERT INTO users VALUES (2); SELECT array_agg(id ORDER BY id) FROM profiles"), "{1,2}");
    }
}

TEST(LocalSnapshotExecutor, PoliciesThatBindTheOwnerNeitherRefuseRowsNorHideThem)
{
    // Row level security without a policy lets no row through, and FORCE extends that to the owner
    // of the table.
    Copy copy("CREATE TABLE users (id int PRIMARY KEY); ALTER TABLE users ENABLE ROW LEVEL SECURITY, "
              "FORCE ROW LEVEL SECURITY",
              "INSERT INTO users VALUES (1)");
    const QString owner = copy.destination.connection.database;
    // A superuser would pass by the policies, so the copy has to write as an ordinary role that
    // owns the table.
    copy.copied(QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; ALTER TABLE users OWNER TO %1").arg(owner));
    copy.destination.connection.user = owner;

    copy.run(rowOf("users"));

    // The force was lifted at most for the duration of the copy.
    EXPECT_EQ(copy.copied("SELECT relforcerowsecurity FROM pg_class WHERE relname = 'users'"), "t");
    // The table now holds a row that this login cannot see by itself. Going by a plain query, the
    // second run would take the table for empty.
    EXPECT_EQ(failureOf([&] { copy.run(rowOf("users")); }),
              "Destination table public.users already holds rows. Choose an empty database.");
}

TEST(LocalSnapshotExecutor, TheTablesOfAnExtensionStayAsItFilledThem)
{
    // As a member of the extension, "systems" is filled on both sides when the schema is created.
    // Copying its rows would collide with those already there.
    Copy copy("CREATE TABLE systems (id int PRIMARY KEY); INSERT INTO systems VALUES (1), (2);"
              "CREATE EXTENSION citext; ALTER EXTENSION citext ADD TABLE systems;"
              "CREATE TABLE places (id int PRIMARY KEY, system int REFERENCES systems)",
              "INSERT INTO places VALUES (1, 2)");

    // Just the place is counted, although it refers to system 2. The join below finds that row
    // among those the destination had.
    EXPECT_EQ(copy.run(rowOf("places")).totalRows, 1);
    EXPECT_EQ(copy.copied("SELECT count(*) FROM places JOIN systems ON systems.id = system"), "1");
}

TEST(LocalSnapshotExecutor, ALoginThatMayOnlyReadAndASearchPathOfItsOwnAreEnough)
{
    Copy copy("CREATE SCHEMA extensions; CREATE EXTENSION citext SCHEMA extensions;"
              "CREATE TABLE tags (id int PRIMARY KEY, label extensions.citext)",
              "INSERT INTO tags VALUES (1, 'New')");
    // With "extensions" on the search path, the source shows the type as plain citext. The
    // destination has no such path and needs the name of the schema. The role may read the table
    // and use the schema, and is granted nothing else here.
    query(copy.source,
          QString("CREATE ROLE %1 LOGIN PASSWORD 'secret'; GRANT SELECT ON tags TO %1;"
                  "GRANT USAGE ON SCHEMA extensions TO %1;")
                  .arg(copy.source.connection.database)
              + setForDatabase(copy.source, { "search_path = public, extensions" }));
    copy.source.connection.user = copy.source.connection.database;

    copy.run(rowOf("tags"));

    EXPECT_EQ(copy.copied("SELECT label FROM tags"), "New");
}

TEST(LocalSnapshotExecutor, RowsMayComeGoAndChangeAfterTheReview)
{
    Copy copy(shopSchema, shopRows);
    copy.review(rowOf("users"));
    // Leaves user 1 with the orders 1, 3, 8 and 9, of which the review has seen the first two.
    query(copy.source,
          "UPDATE orders SET code = 'z' WHERE id = 1; DELETE FROM orders WHERE id = 2; "
          "INSERT INTO orders VALUES (8, 1, 'x'), (9, 1, 'y')");

    // The user and four orders. The rows are found afresh from the reviewed root, so a change
    // within the reviewed tables and limits is no reason to refuse.
    EXPECT_EQ(wait(copy.start()).totalRows, 5);

    // Read by id: order 1 is now z, 3 is still c, and 8 and 9 are x and y.
    EXPECT_EQ(copy.copied("SELECT string_agg(code, '' ORDER BY id) FROM orders"), "zcxy");
}

TEST(LocalSnapshotExecutor, SubstitutesKeepTheShapeThatAColumnInsistsOn)
{
    // Each entry becomes one column of the table "facts", and # stands for its name. The second
    // entry, for example, is defined as c1 text CHECK (c1 LIKE '{SSHA}%'). The destination
    // enforces the same checks, so "true" suffices where fitting the schema is all that is asked.
    const struct {
        // The original is an SQL expression over n, the number of the row from 1 to 400. The type
        // may carry more than a type: one entry adds a second column, of_#, which the server
        // computes from the first.
        QString type, original;
        Rule rule;
        /// For all rows of the copy.
        QString holds;
    } cases[] {
        { "text CHECK (# LIKE '$2b$12$%' AND length(#) = 60)",
          "'$2b$12$' || rpad(md5(n::text) || 'Zz./', 53, 'R9h/cIPz')", Rule::redact, "# ~ '^.{7}[./0-9A-Za-z]{53}$'" },
        { "text CHECK (# LIKE '{SSHA}%')", "'{SSHA}real'", Rule::redact, "true" },
        { "text CHECK (# LIKE '$6$rounds=5000$%$%')", "'$6$rounds=5000$real$real'", Rule::redact, "true" },
        { "text CHECK (# LIKE '$argon2id$v=19$m=65536,t=3,p=4$%$%')", "'$argon2id$v=19$m=65536,t=3,p=4$real$real'",
          Rule::redact, "true" },
        { "text CHECK (# LIKE 'pbkdf2_sha256$260000$%$%')", "'pbkdf2_sha256$260000$real$real'", Rule::redact, "true" },
        { "text CHECK (# LIKE '$6$%$%')", "'$6$12345678$real'", Rule::redact, "# NOT LIKE '%12345678%'" },
        { "text CHECK (# LIKE '{%}%')", "'{sk_real_Zx81PqR77}abc'", Rule::redact, "# LIKE '{__\\_____\\_%}___'" },
        { "text CHECK (# LIKE '$%$%$%')", "'$real$real$real'", Rule::redact, "true" },
        { "text CHECK (# ~ '^\\w+\\$\\d+\\$')", "'real$42$real'", Rule::redact, "true" },
        { "text CHECK (# ~ '^[0-9a-f]{32}$')", "md5(n::text)", Rule::redact, "true" },
        { "text UNIQUE CHECK (# ~ '^[A-Z]{2}[0-9]{20}$')", "'DE' || 10000000000000000000 + n", Rule::redact, "true" },
        { "text UNIQUE CHECK (# ~ '^\\+[1-9][0-9]{6,14}$')", "'+4915123' || 45000 + n", Rule::fakePhone,
          "# LIKE '+999%'" },
        // What the schema spells out tells nothing, and may stay.
        { "text UNIQUE CHECK (# ~ '^\\+49 ?[0-9]{6,}$')", "'+49 15123' || 45000 + n", Rule::fakePhone,
          "# LIKE '+49 000%'" },
        { "text CHECK (# ~ '^\\+[1-9][0-9]+$' AND # ~ '^\\+1')", "'+14155550' || 100 + n", Rule::fakePhone,
          "# LIKE '+1000%'" },
        { "text UNIQUE CHECK (# ~ '^DE[0-9]{9}$')", "'DE123456' || 100 + n", Rule::redact, "true" },
        { "varchar(20) CHECK (# LIKE 'cus\\_%X_')", "'cus_real' || 100 + n % 9 || 'X7'", Rule::redact, "true" },
        { "text CHECK (# ~ '^(INV|KD)-2024-[A-Z]{4}$')", "'KD-2024-REAL'", Rule::redact, "true" },
        { "text CHECK (# ~* '^(m|f|x)[0-9]{6}$')", "'F' || 100000 + n", Rule::redact, "length(#) = 7" },
        { "text CHECK (# ~ '^[0-9]+$' AND length(#) BETWEEN 4 AND 7)", "'7654321'", Rule::redact, "# NOT LIKE '7%'" },
        { "fixed", "'P-' || 100000 + n", Rule::redact, "true" },
        { "char(2) CHECK (# IN ('f', 'm', 'x'))", "'f'", Rule::redact, "# IN ('f', 'm', 'x')" },
        { "varchar(9) CHECK (# = 'yes' OR # = 'no')", "'no'", Rule::redact, "true" },
        { "text CHECK (# = ANY ('{low,high}'))", "'low'", Rule::redact, "true" },
        { "int CHECK (# IN (1, 2, 4))", "2", Rule::redact, "true" },
        { "mood", "'low'", Rule::redact, "true" },
        { "mood[]", "ARRAY['low']::mood[]", Rule::redact, "# = '{}'" },
        { "int CHECK (# > 0 AND # < 6)", "1 + n % 5", Rule::redact, "true" },
        { "float8 CHECK (# BETWEEN -90 AND 90)", "52.52 + n / 1000.0", Rule::redact, "true" },
        { "text CHECK (# ~ '^\\(\\d{3}\\) \\d{3}-\\d{4}$')", "'(415) 555-0' || 100 + n", Rule::fakePhone,
          "# LIKE '(999)%'" },
        { "text CHECK (# ~ '^[a-z]+\\.[a-z]+@')", "'ada.king@real.org'", Rule::fakeEmail,
          "# LIKE '___.____@example.test'" },
        { "inet UNIQUE", "'10.0.0.0'::inet + n", Rule::fakeIPAddress, "# << '198.18.0.0/15'" },
        { "inet UNIQUE", "'fe80::'::inet + n", Rule::fakeIPAddress, "# << '2001:db8::/32'" },
        { "jsonb CHECK (jsonb_typeof(#) = 'array')", "jsonb_build_array('real', n, jsonb_build_object('a', 'real'))",
          Rule::redact, "jsonb_array_length(#) = 3" },
        { "text[] CHECK (cardinality(#) = 3)", "ARRAY['real', NULL, 'b \"c\"']", Rule::redact, "#[2] IS NULL" },
        { "jsonb CHECK (# ? 'city' AND jsonb_typeof(# -> 'lines') = 'array')",
          "jsonb_build_object('city', 'real', 'lines', jsonb_build_array('real', n), 'real', n)", Rule::redact,
          "jsonb_array_length(# -> 'lines') = 2" },
        { "text[] CHECK (# <@ ARRAY['nuts', 'cow milk'])", "ARRAY['cow milk']", Rule::redact, "# = '{}'" },
        // Patterns that take less than any letter or digit.
        { "varchar(14) UNIQUE CHECK (# ~ '^[2-9][0-9]{3} [0-9]{4} [0-9]{4}$')", "2000 + n || ' 1234 ' || 1000 + n",
          Rule::redact, "true" },
        { "text CHECK (# ~ '^[0-9]{2}[A-Z]{5}[0-9]{4}[A-Z][1-9A-Z]Z[0-9A-Z]$')", "'27AKQPE' || 1000 + n || 'Z1Z5'",
          Rule::redact, "true" },
        { "text CHECK (# ~* '^[a-hj-np-z]{2}[0-9]{4}$' AND # !~ '00')", "'Ab' || 1111 + n % 9", Rule::redact, "true" },
        { "text CHECK (# IN ('none', 'later') OR # ~ '^[A-Z]{2}[1-4]$')",
          "CASE n % 3 WHEN 0 THEN 'none' WHEN 1 THEN 'later' ELSE 'HV1' END", Rule::redact, "true" },
        { "text CHECK (#::bigint > 0)", "10000000000 + n", Rule::redact, "true" },
        { "text, of_# bigint GENERATED ALWAYS AS (#::bigint) STORED", "1000 + n", Rule::redact, "of_# > 0" },
        { "varchar(3) UNIQUE CHECK (# ~ '^[0-9]+$')", "lpad(n::text, 3, '0')", Rule::redact, "# ~ '^[0-9]{3}$'" },
        // No unused number begins with an area code that a country has. Some are reserved for films and books.
        { "text CHECK (# ~ '^\\+1[2-9][0-9]{9}$')", "'+14155550' || 200 + n", Rule::fakePhone,
          "# ~ '^\\+1[0-9]{3}55501'" },
        { "text CHECK (# ~ '^\\+49 1[5-7][0-9] [0-9]{7,8}$')", "'+49 151 77665' || 200 + n", Rule::fakePhone,
          "# LIKE '+49 176 040690__'" },
        { "text CHECK (# ~ '^(00|\\+)447[0-9]{9}$')", "'00447911123' || 200 + n", Rule::fakePhone,
          "# LIKE '00447700900___'" },
        { "text CHECK (# ~ '^01[5-7][0-9]{8,9}$')", "'01517766' || 200 + n", Rule::fakePhone, "# LIKE '017139200__'" },
        { "text CHECK (# ~ '^0[1-9]( [0-9]{2}){4}$')", "to_char(412340200 + n, 'FM00 00 00 00 00')", Rule::fakePhone,
          "# ~ '^0(1 99 00|6 39 98) .. ..$'" },
        { "text CHECK (# ~ '^[2-9][0-8][0-9]-[2-9][0-9]{2}-[0-9]{4}$')", "'415-555-0' || 200 + n", Rule::fakePhone,
          "# ~ '-555-01..$'" },
        { "interval CHECK (# > '0')", "n * interval '1 minute 7 seconds'", Rule::redact, "true" },
        { "int4range UNIQUE CHECK (NOT isempty(#))", "int4range(50000 + n, 60000 + n)", Rule::redact, "true" },
        { "tstzrange CHECK (lower(#) < upper(#))",
          "tstzrange('2024-01-01', '2024-01-02'::timestamptz + n * interval '1 h')", Rule::redact, "true" },
        { "date UNIQUE", "'1970-01-01'::date + n", Rule::redact, "true" },
        { "int CHECK (# BETWEEN 1000 AND 9999)", "2000 + n", Rule::redact, "true" },
        { "bytea CHECK (octet_length(#) = 40)", "convert_to(rpad(n::text, 40, 'x'), 'UTF8')", Rule::redact, "true" },
    };
    // The four lists grow in step, and "id" and "owner" stand before the columns of the cases.
    // With owner 1, each row of "facts" belongs to the one person who is the root.
    QStringList definitions { "id int PRIMARY KEY", "owner int REFERENCES people" }, originals { "n", "1" }, holds,
        names { "id", "owner" };
    // The place in the list makes the name, c0 for the first case. The two loops further down
    // count in the same way, so all three have to run in the same order.
    for (int number = 0; const auto &[type, original, rule, held] : cases) {
        const QString name = 'c' + QString::number(number++);
        definitions << name + ' ' + QString(type).replace('#', name);
        originals << original;
        names << name;
        holds << QString(held).replace('#', name);
    }
    // The insert names its columns, because a computed one such as of_# must be left out.
    Copy copy("CREATE TYPE mood AS ENUM ('low', 'high'); CREATE DOMAIN fixed AS text CHECK (VALUE ~ '^P-[0-9]{6}$');"
              "CREATE TABLE people (id int PRIMARY KEY); CREATE TABLE facts ("
                  + definitions.join(", ") + ")",
              "INSERT INTO people VALUES (1); INSERT INTO facts (" + names.join(", ") + ") SELECT "
                  + originals.join(", ") + " FROM generate_series(1, 400) n");
    for (int number = 0; const auto &each : cases)
        copy.rules.insert(column("facts", 'c' + QString::number(number++)), each.rule);

    copy.run(rowOf("people"));

    for (int number = 0; const QString &held : holds) {
        const QString name = 'c' + QString::number(number++);
        // Expects 400, so it also fails when rows have not arrived. The output shows one
        // substitute as an example.
        EXPECT_EQ(copy.copied("SELECT count(*) FROM facts WHERE " + held), "400")
            << copy.copied("SELECT " + name + " FROM facts LIMIT 1");
        // Compares 98 rows at once, since a single substitute may equal its original by chance
        // where a column allows few values, such as 'f', 'm' and 'x'.
        const QString all = "SELECT string_agg(" + name + "::text, ' ' ORDER BY id) FROM facts WHERE id < 99";
        EXPECT_NE(copy.copied(all), query(copy.source, all));
    }
    // Many originals contain this word, while the schema does not, so a hit would come from a
    // copied value.
    EXPECT_FALSE(dump(copy.destination).contains("real"));
}

TEST(LocalSnapshotExecutor, ARefusalOrAFailureSaysWhyAndLeavesNothing)
{
    using Step = std::function<void(Copy &)>;
    // The text is captured by value, because the step runs long after the argument has gone.
    const auto onSource = [](const QString &sql) { return [sql](Copy &copy) { query(copy.source, sql); }; };
    const auto onDestination = [](const QString &sql) { return [sql](Copy &copy) { copy.copied(sql); }; };
    // Most changes to the schema have to reach both sides, or the run would end with the
    // difference between the schemas and not with the intended message. On the destination,
    // statements such as INSERT ... SELECT FROM users find empty tables and add nothing.
    const auto onBoth
        = [](const QString &sql) { return [sql](Copy &copy) { query(copy.source, sql), copy.copied(sql); }; };
    const Step nothing = [](Copy &) { };
    // Expected for changes that the reviewed plan cannot absorb: "notes" gets its first row after
    // the review, the root itself is deleted, or a fourth order exceeds a child limit of 3.
    const QString changed = "The source rows changed after the review. Plan the snapshot again.";
    // Meant for rows that form a circle, not just tables. User 1 favours order 1, whose buyer is
    // user 1. In the other case twin = 3 - id lets order 1 point to 2 and order 2 to 1, so neither
    // can be inserted first.
    const QString circle = "These tables reference each other in a circle and cannot be copied: ";
    // One entry for each reason to fail. The row budget of 3, for example, is too small for the 4
    // rows that hang on user 1, and the seller 9 is a user that does not exist, which NOT VALID
    // lets the source keep.
    const struct {
        // Runs before planning, so the review already sees its effect.
        Step beforeReview;
        // Runs between the review and the start, when the plan is fixed but the copy has not
        // begun.
        Step afterReview;
        // A part of the expected message, not the whole, because some of them include the server's
        // own words.
        QString message;
    } cases[] {
        { nothing, [](Copy &copy) { copy.destination.connection.environment = ConnectionEnvironment::staging; },
          "Local Snapshot destinations must be marked Local or Development." },
        { [](Copy &copy) { copy.limits.maximumTotalRows = 3; }, nothing,
          "The plan stopped at the row budget. Choose a smaller scope." },
        { nothing, onDestination("ALTER TABLE orders DROP weight"),
          "The destination cannot take this snapshot: Destination is missing column public.orders.weight." },
        { onBoth("ALTER TABLE orders DROP CONSTRAINT orders_pkey"), nothing,
          "public.orders has no primary key and cannot be copied safely." },
        { nothing, [](Copy &copy) { copy.rules.remove(column("users", "email")); },
          "Privacy review is incomplete for: public.users.email." },
        { nothing, [](Copy &copy) { copy.rules.insert(column("users", "id"), Rule::redact); },
          "Related FK columns must use the same sanitization rule" },
        { onBoth("CREATE TABLE notes (id int PRIMARY KEY, author int REFERENCES users, text text)"),
          onSource("INSERT INTO notes VALUES (1, 1)"), changed },
        { nothing, onSource("DELETE FROM orders; DELETE FROM users"), changed },
        { [](Copy &copy) { copy.limits.defaultChildLimit = 3; }, onSource("INSERT INTO orders VALUES (9, 1)"),
          changed },
        { onBoth("ALTER TABLE users ADD favourite int REFERENCES orders; UPDATE users SET favourite = 1 WHERE id = 1"),
          nothing, circle + "public.orders, public.users." },
        { onBoth("ALTER TABLE orders ADD twin int REFERENCES orders; UPDATE orders SET twin = 3 - id WHERE id < 3"),
          nothing, circle + "public.orders." },
        { onBoth("ALTER TABLE orders ADD seller int DEFAULT 9; "
                 "ALTER TABLE orders ADD FOREIGN KEY (seller) REFERENCES users INITIALLY DEFERRED NOT VALID"),
          nothing, "or the key was never validated. ERROR:  insert or update on table \"orders\"" },
        { nothing, onDestination("INSERT INTO orders VALUES (77)"),
          "Destination table public.orders already holds rows. Choose an empty database." },
        { nothing, [](Copy &copy) { copy.rules.insert(column("orders", "code"), { Rule::placeholder, "same" }); },
          "The constraint orders_code_key does not allow the substitutes for public.orders.code. Choose another "
          "rule." },
        { onBoth("ALTER TABLE orders ADD CONSTRAINT \"Known\" CHECK (strpos('abcd', code) > 0);"
                 "ALTER TABLE users ADD CONSTRAINT own CHECK (email LIKE '%@real.org')"),
          [](Copy &copy) {
              // Both rules break a check at once. "Known" accepts a code only if it occurs within
              // 'abcd', and "own" wants an address at real.org. The message has to name both, so
              // that the user need not find them one by one.
              copy.rules.insert(column("orders", "code"), Rule::redact);
              copy.rules.insert(column("users", "email"), Rule::fakeEmail);
          },
          "The constraint own does not allow the substitutes for public.users.email. "
          "The constraint Known does not allow the substitutes for public.orders.code. Choose another rule." },
        { onBoth("CREATE DOMAIN letter AS text CONSTRAINT single CHECK (VALUE < 'e'); "
                 "CREATE DOMAIN code AS letter; ALTER TABLE orders ALTER code TYPE code"),
          [](Copy &copy) { copy.rules.insert(column("orders", "code"), Rule::redact); },
          "The constraint single does not allow the substitutes for public.orders.code. Choose another rule." },
        { onBoth("CREATE TABLE visits (city text, buyer int REFERENCES users, PRIMARY KEY (city, buyer)) "
                 "PARTITION BY LIST (city); CREATE TABLE p PARTITION OF visits FOR VALUES IN ('Rome');"
                 "INSERT INTO visits SELECT 'Rome', id FROM users"),
          [](Copy &copy) { copy.rules.insert(column("visits", "city"), Rule::redact); },
          "No partition takes the substitutes for public.visits.city. Choose another rule." },
        { onBoth("ALTER TABLE orders ADD era text DEFAULT 'IV';"
                 "CREATE INDEX ON orders ((CASE era WHEN 'IV' THEN 4 ELSE era::int END));"
                 "DO $$ BEGIN EXECUTE 'ALTER DATABASE ' || current_database() || "
                 "' SET lc_messages = ''de_DE.UTF-8'''; END $$"), // this server quotes »so«
          [](Copy &copy) { copy.rules.insert(column("orders", "era"), Rule::redact); },
          "A check, an index or a computed column cannot work with the substitutes for public.orders.era. Choose "
          "another "
          "rule." },
        { nothing, onSource("UPDATE orders SET weight = 'NaN' WHERE id = 3"), "Non-finite numeric snapshot value" },
        { nothing, onDestination("ALTER TABLE orders ADD CONSTRAINT small CHECK (id < 3)"),
          "check constraint \"small\"" },
    };
    for (const auto &[beforeReview, afterReview, message] : cases) {
        SCOPED_TRACE(message);
        // A new pair of databases for each case, since the steps change schemas, rows and settings
        // for good.
        Copy copy(shopSchema, shopRows);
        beforeReview(copy);
        // Covers the review as well, so it does not matter whether planning or copying raises the
        // error.
        const QString failure = failureOf([&] {
            copy.review(rowOf("users"));
            afterReview(copy);
            wait(copy.start());
        });

        EXPECT_THAT(failure.toStdString(), testing::HasSubstr(message.toStdString()));
        // Users go in before the orders that refer to them. When order 3 fails the check id < 3,
        // user 1 has already been inserted, so the zero shows that the transaction was rolled
        // back.
        EXPECT_EQ(copy.copied("SELECT count(*) FROM users"), "0");
        EXPECT_FALSE(copy.isAnyTransactionOpen());
    }
}

TEST(LocalSnapshotExecutor, DoesNotQueueUpBehindALockOnTheSource)
{
    Copy copy(shopSchema, shopRows);
    copy.review(rowOf("users"));
    const auto from = connectedEngine(copy.source);
    // Fetched before the lock is taken. start() would fetch the schemas afterwards, so this test
    // builds its executor itself and passes one schema for both sides, which were created alike.
    const SchemaInfo schema = wait(from->fetchSchema());
    const auto migration = connectedEngine(copy.source);
    // LOCK without a mode takes ACCESS EXCLUSIVE, which makes even a plain SELECT wait. The
    // transaction stays open until the end of the test.
    wait(migration->execute("BEGIN; LOCK orders"));
    const LocalSnapshotExecutor executor { from, connectedEngine(copy.destination), schema, schema,
                                           copy.destination.connection };

    // Without a limit on waiting, the copy would queue here as long as the migration stays open.
    EXPECT_THAT(failureOf([&] { wait(executor.execute(copy.plan, copy.rules, "key")); }).toStdString(),
                testing::ContainsRegex("^Could not read public.orders from the source: .*lock timeout"));
}

TEST(LocalSnapshotExecutor, GivesWayToAMigrationAndBeginsAnew)
{
    Copy copy(shopSchema, shopRows);
    copy.review(rowOf("users"));
    // Connects as the owner, before slowDown() changes the login to one that may not alter tables.
    const auto migration = connectedEngine(copy.source);
    slowDown(copy, "orders");
    const auto running = copy.start();
    ASSERT_TRUE(eventually([&] { return isWaitingForRow(copy.source); }));

    // The copy has read "users", and would hold it for some seconds more.
    EXPECT_EQ(failureOf([&] {
                  // The lock on "users" is granted within the two seconds only if the copy lets go
                  // of the table early. The same transaction switches off the slow policy, so the
                  // second attempt does not have to sleep for each row.
                  wait(migration->execute("SET lock_timeout = '2s'; BEGIN; LOCK users;"
                                          "ALTER TABLE orders DISABLE ROW LEVEL SECURITY; COMMIT"));
              }),
              "");
    // The result is that of a whole new attempt, the user and the three orders, and the caller
    // sees no error.
    EXPECT_EQ(wait(running).totalRows, 4);
}

TEST(LocalSnapshotExecutor, ReadsAnewWhatWasWrittenAnewMeanwhile)
{
    Copy copy(shopSchema, shopRows);
    // Keeps the owner's login for the changes below.
    const TestDatabase owned = copy.source;
    slowDown(copy, "users");
    // Has to come before the advisory lock is taken, or the planning would wait for it in "users"
    // as well.
    copy.review(rowOf("users"));
    // Replaces the pause of a second by one that lasts until the test releases the lock. The
    // function tries and sleeps in turn instead of blocking, so isWaitingForRow() still recognises
    // the state by its sleep.
    query(owned,
          "CREATE FUNCTION is_free() RETURNS bool LANGUAGE plpgsql AS $$ BEGIN"
          " WHILE NOT pg_try_advisory_xact_lock_shared(1) LOOP PERFORM pg_sleep(0.1); END LOOP; RETURN true; END $$;"
          "ALTER POLICY slow ON users USING (is_free())");
    const auto holder = connectedEngine(owned); // while it has the lock, the copy waits in "users"
    wait(holder->execute("SELECT pg_advisory_lock(1)"));
    const auto running = copy.start();
    ASSERT_TRUE(eventually([&] { return isWaitingForRow(copy.source); }));

    // To the copy's transaction, which has not come to it yet, the table then looks empty.
    query(owned, "ALTER TABLE orders ALTER code TYPE text USING code || '!'");
    // Lets the copy go on to "orders", now that the table has been rewritten.
    wait(holder->execute("SELECT pg_advisory_unlock(1)"));

    EXPECT_EQ(wait(running).totalRows, 4);
    // The exclamation marks show that the rows were read after the change. An empty result would
    // mean that the copy had trusted its old view of the table.
    EXPECT_EQ(copy.copied("SELECT string_agg(code, '' ORDER BY id) FROM orders"), "a!b!c!");
}

TEST(LocalSnapshotExecutor, EndsWithTheReasonOnceTheSourceIsOutOfReach)
{
    SKIP_WITHOUT_SILENCE();
    Copy copy(shopSchema, shopRows);
    slowDown(copy, "orders");
    // Keeps the direct port together with the slow login, so the test can watch the server while
    // the copy goes through the relay.
    const TestDatabase server = copy.source;
    const CuttingRelay relay(server.connection.port);
    // Has to be set before review() and start(), which connect with whatever port is entered here.
    copy.source.connection.port = relay.port();
    copy.review(rowOf("users"));
    const auto running = copy.start();
    ASSERT_TRUE(eventually([&] { return isWaitingForRow(server); }));
    relay.fallSilent();
    // The wait is limited, so a copy that does not notice the silence fails the test here instead
    // of blocking it in the wait() below.
    ASSERT_TRUE(eventually([&] { return running.isFinished(); }, 120'000));
    EXPECT_THAT(failureOf([&] { wait(running); }).toStdString(), testing::HasSubstr("timed out"));
}

TEST(LocalSnapshotExecutor, DoesNotWaitInTheDestinationUntilADeadlockHitsTheUser)
{
    Copy copy(shopSchema, shopRows);
    copy.review(rowOf("orders"));
    const auto user = connectedEngine(copy.destination);
    // The table is empty, but the DELETE still holds a lock on it until the transaction ends.
    wait(user->execute("BEGIN; DELETE FROM orders"));
    const auto copying = copy.start();
    // The copy gives up by itself. If it kept waiting for "orders" while holding "users", the
    // user's next statement would wait for the copy in turn, and the server would have to end one
    // of the two.
    EXPECT_THAT(failureOf([&] { wait(copying); }).toStdString(), testing::HasSubstr("lock timeout"));
    // The user's transaction goes through undisturbed, which is the point of the test.
    wait(user->execute("DELETE FROM users; COMMIT"));
}

TEST(LocalSnapshotExecutor, AStopEndsTheRunningInsertAndUndoesTheRest)
{
    Copy copy(shopSchema, shopRows);
    // The function returns void, whose text is empty, so the check passes once the lock is free.
    // Until then the insert of an order hangs inside the server. The check exists in the
    // destination alone, which does not make the executor refuse.
    copy.copied("ALTER TABLE orders ADD CHECK (pg_advisory_xact_lock(1)::text = '')");
    const auto blocker = connectedEngine(copy.destination);
    // A lock of the session, not of a transaction, so it stays until this engine disconnects.
    wait(blocker->execute("SELECT pg_advisory_lock(1)"));
    copy.review(rowOf("users"));
    std::stop_source stop;

    const auto running = copy.start(stop.get_token());
    // Stops only when the insert is known to hang, so that the stop meets a running statement.
    ASSERT_TRUE(eventually([&] { return waitsForLock(copy.destination); }));
    stop.request_stop();

    EXPECT_EQ(failureOf([&] { wait(running); }), DatabaseError::queryCancelled().message());
    // The statement has ended on the server too, and was not merely abandoned by the client while
    // the blocker keeps its lock.
    EXPECT_FALSE(waitsForLock(copy.destination));
    EXPECT_FALSE(copy.isAnyTransactionOpen());
    // The user had been inserted before the order that hung, so the zero shows that this was
    // undone.
    EXPECT_EQ(copy.copied("SELECT count(*) FROM users"), "0");
}
