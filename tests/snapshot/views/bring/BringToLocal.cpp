/*
 * Prepares two databases and drives the snapshot sheet as a user would, for tests that build on
 * this fixture. SetUp fills shop on one server, leaves the tables of workbench empty on another
 * and connects to shop. A test then opens the sheet, chooses a destination, may change a privacy
 * rule and creates the snapshot; waitUntilIdle separates the steps, as the model works in the
 * background. Status texts and approval requests are recorded along the way.
 */
#include "BringToLocal.h"

#include "platform/OwnerCheck.h"
#include "support/KeyRing.h"

#include <QComboBox>

static constexpr auto tables = R"(
    CREATE TABLE customers (id serial PRIMARY KEY, first_name text NOT NULL, email text NOT NULL UNIQUE,
                            password_hash text, notes text);
    CREATE TABLE products (id serial PRIMARY KEY, price numeric);
    CREATE TABLE orders (id serial PRIMARY KEY, customer_id int NOT NULL REFERENCES customers,
                         product_id int NOT NULL REFERENCES products);
    CREATE TABLE staff (id serial PRIMARY KEY, phone text);)";

// The orders rely on the ids that serial hands out in this sequence. Customer 1 has three orders
// for products 1 and 2, while product 3 is reached only through customer 2.
static constexpr auto rows = R"(
    INSERT INTO customers (first_name, email, password_hash, notes)
    VALUES ('Ottoline', 'ottoline@real.example', 'hunter2hash', 'Rings at midnight'), ('Bram', 'bram@real.example', NULL, NULL);
    INSERT INTO products (price) VALUES (9.50), (20), (31);
    INSERT INTO orders (customer_id, product_id) VALUES (1, 1), (1, 2), (2, 3), (1, 2);)";

void BringToLocal::SetUp()
{
    // Comes before the calls to save, which store passwords.
    KeyRing::use();
    letOwnerAnswer(true);
    shop = PostgreSQLServer::createDatabase(QString(tables) + rows);
    shop.connection.name = "Shop";
    shop.connection.environment = ConnectionEnvironment::production;
    workbench = PostgreSQLServer::createDatabaseOnSecondServer(tables);
    workbench.connection.name = "Workbench";
    save(shop);
    save(workbench);
    wait(connections.connect(shop.connection));
    showAndActivate(&window, 1000, 760);
}

void BringToLocal::TearDown()
{
    // A run in progress still uses the connection, so it is cancelled and waited for before the
    // disconnect. The owner prompt refers to this object and is taken away as well.
    if (sheet) {
        model().cancel();
        waitUntilIdle();
    }
    wait(connections.disconnect());
    setOwnerPrompt({});
}

void BringToLocal::save(const TestDatabase &database, const QString &sshPassword)
{
    wait(ConnectionSecrets::store(database.connection, { database.password, sshPassword }));
    connections.saveConnection(database.connection);
}

// Replaces the earlier answer and notes the reason for each request; the reply is ready at once,
// so no dialog appears.
void BringToLocal::letOwnerAnswer(bool approves)
{
    setOwnerPrompt([this, approves](const QString &reason, const Asker &) {
        approvalRequests << reason;
        return QtFuture::makeReadyFuture(bool(approves));
    });
}

void BringToLocal::openSheet()
{
    delete sheet;
    sheet = new LocalSnapshotView(connections, connections.activeConnection().value(),
                                  { { "public", "customers" }, { { "id", DatabaseValue::integer(1) } } }, &window);
    // The sheet is the context object, so the handler goes away with it when the next call deletes
    // it. For an empty list value gives an empty text instead of failing, and a status that is
    // reported repeatedly is noted once.
    QObject::connect(&model(), &LocalSnapshotViewModel::changed, sheet, [this] {
        if (model().isBusy() && statuses.value(statuses.size() - 1) != model().runStatus())
            statuses << model().runStatus();
    });
    sheet->open();
    waitUntilIdle();
}

void BringToLocal::review(const QString &destination)
{
    openSheet();
    ASSERT_EQ(model().stage(), Stage::planned) << shownText();
    choose(destination);
    rulePicker("customers.notes")->setCurrentText("Redact");
}

void BringToLocal::choose(const QString &destination)
{
    // The button is there only in some states of the sheet; when it is, it has to be pressed
    // before another destination can be picked.
    if (findButton(sheet, "Change…"))
        clickButton(sheet, "Change…");
    clickButton(sheet, destination);
}

QComboBox *BringToLocal::rulePicker(const QString &column) const
{
    const auto find = [&]() -> QComboBox * {
        const auto pickers = sheet->findChildren<QComboBox *>();
        const auto found = std::ranges::find(pickers, "Privacy rule for public." + column, &QWidget::accessibleName);
        return found == pickers.end() ? nullptr : *found;
    };
    if (!eventually(find)) // the rows come a few at a time
        throw Error("There is no rule for " + column + " in: " + shownText());
    // Searches again, because eventually reports only that there was a match.
    return find();
}

void BringToLocal::create()
{
    // Leaves the list with the statuses of this run alone.
    statuses.clear();
    clickButton(sheet, "Create Local Snapshot");
    waitUntilIdle();
}

void BringToLocal::waitUntilIdle()
{
    ASSERT_TRUE(eventually([this] { return !model().isBusy() && !model().isDetectingCapabilities(); }, 180'000))
        << shownText();
}

// Needs an open sheet and has to be called before the run starts. The model may report the same
// status several times; isDone lets the action run at the first match only.
void BringToLocal::atStatus(const QString &status, const std::function<void()> &action)
{
    QObject::connect(&model(), &LocalSnapshotViewModel::changed, sheet, [=, this, isDone = false]() mutable {
        if (model().isBusy() && model().runStatus() == status && !std::exchange(isDone, true))
            action();
    });
}

QStringList BringToLocal::snapshotDatabases() const
{
    // Counts databases with a higher oid than the workbench, which leaves out snapshots made
    // before it. Without a match string_agg gives null, and the list is empty.
    return inWorkbench("SELECT string_agg(datname, ' ') FROM pg_database WHERE datname LIKE 'brindle_snapshot%' "
                       "AND oid > (SELECT oid FROM pg_database WHERE datname = current_database())")
        .split(' ', Qt::SkipEmptyParts);
}
