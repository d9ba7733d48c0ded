// How often a user's action waits for a distant server.

#include "DelayingRelay.h"
#include "Measuring.h"
#include "model/editing/PendingChanges.h"
#include "model/engine/RequestOwner.h"
#include "support/MariaDBServer.h"
#include "support/PostgreSQLServer.h"
#include "support/SQLTestDatabase.h"
#include "tablemode/paging/TablePager.h"
#include "tablemode/row/RowEditor.h"

#include <QApplication>

namespace {

/// At most so many trips. A filter and a save among its rows take one more than their page, which comes first and may tell
/// the number of rows by itself: then nothing is counted, which could take long.
struct Aims {
    int connect, connectWithTLS, page, filter, save, commit, newTable, explain, agentsQuery;
};

class Trips {
public:
    explicit Trips(SQLTestDatabase &database) : m_database(database), m_relay(database.connection.port)
    {
        m_database.connection.port = m_relay.port();
        m_database.connection.sslMode = SSLMode::prefer; // as users have it
    }

    /// Until the session is free again.
    void measure(const QString &name, int aim, const std::function<void()> &action) const
    {
        const int before = m_relay.trips();
        action();
        wait(m_database.engine->checkConnection());
        printFigure(name, m_relay.trips() - before, "trips", Aim::atMost, aim);
    }

private:
    SQLTestDatabase &m_database;
    DelayingRelay m_relay;
};

void connectAndQuery(SQLTestDatabase &database)
{
    database.reconnectThrough(quint16(database.connection.port));
    wait(database.engine->fetchSchema());
    wait(database.engine->execute("SELECT 1"));
}

void measureConnectWithTLS(DatabaseType type, int aim)
{
    SQLTestDatabase database(type);
    static_cast<TestDatabase &>(database) = type == DatabaseType::postgresql
        ? PostgreSQLServer::startWithTLS(Certificates::Kind::good)
        : MariaDBServer::createDatabaseWithTLS(Certificates::Kind::good);
    const Trips trips(database);
    trips.measure("connecting with TLS, and a query", aim, [&] { connectAndQuery(database); });
}

void measureServer(DatabaseType type, const Aims &aims)
{
    constexpr int changedRows = 50;
    SQLTestDatabase database(type,
                             "CREATE TABLE items (id INTEGER PRIMARY KEY, name VARCHAR(40), lot INTEGER);"
                             "CREATE INDEX lots ON items (lot)");
    for (int id = 1; id <= 450; ++id)
        wait(database.engine->execute(QString("INSERT INTO items VALUES (%1, 'item %1', %2)").arg(id).arg(id % 3)));
    printHeading(displayName(type) + ", far away");
    const Trips trips(database);
    trips.measure("connecting, and a query", aims.connect, [&] { connectAndQuery(database); });
    measureConnectWithTLS(type, aims.connectWithTLS);

    const auto engine = database.engine;
    const TableInfo table = *wait(engine->fetchSchema()).find(database.schema(), "items");
    TablePager pager;
    QueryResult page;
    QObject::connect(&pager, &TablePager::pageArrived, &pager, [&](const QueryResult &rows) { page = rows; });
    const auto settle = [&] {
        if (!eventually([&] { return !pager.isBusy(); }))
            throw Error("The page did not arrive");
    };
    trips.measure("a page and its count", aims.page, [&] {
        pager.load(table, engine, {});
        settle();
    });
    // Where the index has NULL first.
    const auto direction = type == DatabaseType::postgresql ? SortDirection::descending : SortDirection::ascending;
    trips.measure("a sort", aims.page, [&] {
        pager.setSorts({ { "lot", direction, NullOrder::last } });
        settle();
    });
    trips.measure("a filter and its count", aims.filter, [&] {
        pager.load(table, engine, "lot < 2");
        settle();
    });

    RowEditor editor(RowDraft(table, page, 0, *engine));
    QObject::connect(&editor, &RowEditor::valuesChanged, &pager, [&] { pager.refreshAfterUpdate(); });
    trips.measure("saving a row, and showing it", aims.save, [&] {
        editor.setText(1, "renamed");
        wait(editor.save(engine));
        settle();
    });
    trips.measure(QString("committing %1 rows, and showing them").arg(changedRows), aims.commit, [&] {
        PendingChanges changes(table, page, type, true);
        for (int row = 0; row < changedRows; ++row)
            changes.setValue(row, 1, DatabaseValue::text("changed"));
        wait(engine->executeTransaction(changes.send()));
        wait(TableQuery { table, type }.fetchPage(*engine, {}));
    });

    trips.measure("a new table until completion knows it", aims.newTable, [&] {
        wait(engine->execute("CREATE TABLE further (id INTEGER)"));
        wait(engine->fetchSchema());
    });
    trips.measure("the plan of a query", aims.explain,
                  [&] { wait(engine->explain("SELECT count(*) FROM items", false)); });
    const auto runForAgent = [&] {
        wait(requestFor(RequestOwner::agent, [&] { return engine->executeReadOnly("SELECT count(*) FROM items"); }));
    };
    runForAgent(); // the first may open a session for all
    trips.measure("an agent's query", aims.agentsQuery, runForAgent);
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QApplication application(argc, argv);
    qputenv("SSL_CERT_FILE", Certificates::authority().toUtf8());
    measureServer(DatabaseType::postgresql,
                  { .connect = 7,
                    .connectWithTLS = 10,
                    .page = 1,
                    .filter = 2,
                    .save = 4,
                    .commit = 4,
                    .newTable = 2,
                    .explain = 1,
                    .agentsQuery = 2 });
    measureServer(DatabaseType::mysql,
                  { .connect = 7,
                    .connectWithTLS = 9,
                    .page = 1,
                    .filter = 2,
                    .save = 5,
                    .commit = 4,
                    .newTable = 4,
                    .explain = 2,
                    .agentsQuery = 2 });
}
