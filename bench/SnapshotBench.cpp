// Planning a snapshot of 100,000 rows, and copying it beside pg_dump and psql; the pauses of the window meanwhile.

#include "Measuring.h"
#include "connections/ConnectionManager.h"
#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "snapshot/copy/planning/BlockingWork.h"
#include "snapshot/copy/planning/LocalSnapshotClosureBuilder.h"
#include "snapshot/copy/planning/LocalSnapshotExecutor.h"
#include "snapshot/copy/planning/LocalSnapshotPlanner.h"
#include "snapshot/copy/privacy/SensitiveColumns.h"
#include "snapshot/views/bring/LocalSnapshotView.h"
#include "support/KeyRing.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QProcess>
#include <QThread>

using namespace PostgreSQLServer;
using namespace std::chrono_literals;

namespace {

constexpr int rowCount = 100'000;

constexpr auto tables = R"(
    CREATE TABLE accounts (id serial PRIMARY KEY, plan text);
    CREATE TABLE users (id serial PRIMARY KEY, account int REFERENCES accounts, email text UNIQUE, first_name text,
        last_name text, phone text, birth_date date, password_hash text, created_at timestamptz);
    CREATE TABLE addresses (id serial PRIMARY KEY, owner int REFERENCES users, street text, city text, postal_code text);
    CREATE TABLE categories (id serial PRIMARY KEY, parent int REFERENCES categories, title text);
    CREATE TABLE suppliers (id serial PRIMARY KEY, title text, email text);
    CREATE TABLE products (id serial PRIMARY KEY, category int REFERENCES categories, supplier int REFERENCES suppliers,
        title text, price numeric(10, 2), weight float8);
    CREATE TABLE orders (id serial PRIMARY KEY, buyer int REFERENCES users, reference uuid, ip_address inet,
        total numeric(10, 2), is_paid bool, created_at timestamptz);
    CREATE TABLE lines (id serial PRIMARY KEY, purchase int REFERENCES orders, product int REFERENCES products,
        quantity int, price numeric(10, 2));
    CREATE TABLE payments (id serial PRIMARY KEY, purchase int REFERENCES orders, amount numeric(10, 2), metadata jsonb,
        paid_at timestamptz);
    CREATE TABLE reviews (id serial PRIMARY KEY, author int REFERENCES users, product int REFERENCES products, body text);
    CREATE INDEX ON users (account); CREATE INDEX ON addresses (owner); CREATE INDEX ON orders (buyer);
    CREATE INDEX ON lines (purchase); CREATE INDEX ON payments (purchase); CREATE INDEX ON reviews (author);)";

// All of them belong to account 1, or are needed by rows that do.
constexpr auto rows = R"(
    INSERT INTO accounts VALUES (1, 'business');
    INSERT INTO users SELECT n, 1, 'user' || n || '@example.com', 'First' || n, 'Last' || n, '+1 555 ' || n,
        date '1970-01-01' + n, md5(n::text), now() FROM generate_series(1, 5000) n;
    INSERT INTO addresses SELECT n, n, n || ' Main Street', 'Springfield', 10000 + n FROM generate_series(1, 5000) n;
    INSERT INTO categories SELECT n, nullif(n / 4, 0), 'Category ' || n FROM generate_series(1, 500) n;
    INSERT INTO suppliers SELECT n, 'Supplier ' || n, 'sales' || n || '@example.com' FROM generate_series(1, 1000) n;
    INSERT INTO products SELECT n, 1 + n % 500, 1 + n % 1000, 'Product ' || n, n / 100.0, n / 8.0
        FROM generate_series(1, 10000) n;
    INSERT INTO orders SELECT n, 1 + n % 5000, gen_random_uuid(), inet '10.0.0.0' + n, n / 10.0, n % 3 > 0, now()
        FROM generate_series(1, 20000) n;
    INSERT INTO lines SELECT n, 1 + n % 20000, 1 + n % 10000, 1 + n % 5, n / 100.0 FROM generate_series(1, 40000) n;
    INSERT INTO payments SELECT n, n, n / 10.0, jsonb_build_object('card', n, 'bank', 'Bank ' || n), now()
        FROM generate_series(1, 12000) n;
    INSERT INTO reviews SELECT n, 1 + n % 5000, n, repeat('Works as described. ', 10) FROM generate_series(1, 6499) n;
    ANALYZE)";

SnapshotSanitizationRules proposedRules(const SchemaRelationshipGraph &graph, const LocalSnapshotPlan &plan)
{
    SnapshotSanitizationRules rules;
    const QList<SensitiveColumnCandidate> sensitive = detectSensitiveColumns(graph, plan.tableIDs());
    for (const SensitiveColumnCandidate &candidate : unsuspectedColumns(graph, plan.tableIDs(), sensitive))
        rules.insert(candidate.id, candidate.suggestedRule);
    for (const SensitiveColumnCandidate &candidate : sensitive) {
        const bool needsChoice = candidate.suggestedRule.keepsValues();
        rules.insert(candidate.id, needsChoice ? SnapshotSanitizationRule::redact : candidate.suggestedRule);
    }
    return rules;
}

void dumpAndRestore(const TestDatabase &source, const TestDatabase &destination)
{
    QProcess dump, restore;
    dump.setStandardOutputProcess(&restore);
    dump.start("pg_dump", { "--data-only", conninfo(source) });
    restore.start("psql", { "-Xq", "-v", "ON_ERROR_STOP=1", conninfo(destination) });
    if (!dump.waitForFinished(-1) || !restore.waitForFinished(-1) || dump.exitCode() != 0 || restore.exitCode() != 0)
        throw Error("The reference failed: " + dump.readAllStandardError() + restore.readAllStandardError());
}

void measureSheet(TestDatabase source, const SnapshotRoot &root)
{
    using Stage = LocalSnapshotViewModel::Stage;
    ConnectionManager connections;
    source.connection.environment = ConnectionEnvironment::staging;
    for (const TestDatabase &each : { source, createDatabaseOnSecondServer() }) {
        wait(ConnectionSecrets::store(each.connection, { each.password }));
        connections.saveConnection(each.connection);
    }
    wait(connections.connect(source.connection));
    QWidget window;
    showAndActivate(&window, 1200, 800);
    auto *sheet = new LocalSnapshotView(connections, source.connection, root, &window);
    const LocalSnapshotViewModel &model = sheet->model();

    const auto watch = [&](const QString &name, const std::function<void()> &action, Stage end) {
        LongestPause pause;
        pause.note(action);
        for (int calmTurns = 0; calmTurns < 20; QThread::msleep(1)) {
            pause.note([] { QCoreApplication::processEvents(); });
            calmTurns = model.isBusy() || model.isDetectingCapabilities() ? 0 : calmTurns + 1;
        }
        if (model.stage() != end)
            throw Error("Failed " + name + ": " + model.errorMessage().value_or(QString()));
        printFigure("longest pause " + name, pause.byClock, "ms", Aim::atMost, 50);
        printFigure("  of the processor's time", pause.ofProcessor, "ms");
    };
    watch("while planning", [&] { sheet->open(); }, Stage::planned);
    const QList<QComboBox *> pickers = sheet->findChildren<QComboBox *>();
    for (QComboBox *picker : pickers) {
        if (picker->currentText() == "Choose…")
            picker->setCurrentText("Redact");
    }
    QCoreApplication::processEvents();
    QAbstractButton *create = findButton(sheet, "Create Local Snapshot");
    watch("while copying", [create] { create->click(); }, Stage::completed);
    wait(connections.disconnect());
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QApplication application(argc, argv);
    Look::apply(Look::Appearance::Dark);
    KeyRing::use();
    const TestDatabase source = createDatabase(QString(tables) + rows);
    const auto engine = connectedEngine(source);
    const SchemaInfo schema = wait(engine->fetchSchema());
    const LocalSnapshotPlanner planner { SchemaRelationshipGraph(schema), { engine } };
    const QList<SnapshotRoot> roots { { { "public", "accounts" }, { { "id", DatabaseValue::integer(1) } } } };

    LocalSnapshotPlan plan;
    const auto planning = [&] { return millisecondsOf([&] { plan = blockFor(planner.plan(roots)); }); };
    const auto secondWalk = [&] {
        blockFor(engine->beginReadOnlySnapshot(5s, 2s));
        const SnapshotRowSource rowSource(*engine);
        const double time
            = millisecondsOf([&] { LocalSnapshotClosureBuilder { planner.graph, rowSource }.build(roots, {}, {}); });
        blockFor(engine->rollback());
        return time;
    };
    const auto run = [&] {
        TestDatabase destination = createDatabaseOnSecondServer(tables);
        destination.connection.environment = ConnectionEnvironment::local;
        const LocalSnapshotExecutor executor { engine, connectedEngine(destination), schema, schema,
                                               destination.connection };
        const SnapshotSanitizationRules rules = proposedRules(planner.graph, plan);
        return millisecondsOf([&] {
            if (blockFor(executor.execute(plan, rules, QByteArray(32, 'k'))).totalRows != rowCount)
                throw Error("Not all rows were copied");
        });
    };
    const auto reference = [&] {
        const TestDatabase destination = createDatabaseOnSecondServer(tables);
        return millisecondsOf([&] { dumpAndRestore(source, destination); });
    };
    const QList<double> times = mediansInTurn({ planning, secondWalk, run, reference }, 3);

    printHeading(QString("Local Snapshot: 100,000 rows in ten tables, %1 columns sanitized")
                     .arg(proposedRules(planner.graph, plan).size()));
    printFigure("planning", times[0], "ms", Aim::atMost, 5000);
    printFigure("the run", times[2], "ms");
    printFigure("  of which reading the rows again", times[1], "ms");
    printFigure("pg_dump --data-only | psql", times[3], "ms");
    printFigure("the rest of the run, against that", (times[2] - times[1]) / times[3], "x", Aim::atMost, 2);
    printFigure("peak memory", memoryMegabytes("VmHWM"), "MB", Aim::atMost, 300);

    printHeading("The same through the sheet, into a new database on a local server");
    measureSheet(source, roots.first());
}
