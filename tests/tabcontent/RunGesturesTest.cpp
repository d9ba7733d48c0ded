#include "editor/QueryEditorViewController.h"
#include "engines/mongo/MongoEngine.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "notebooks/NotebookViewController.h"
#include "support/CuttingRelay.h"
#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/mongo/MongoQueryTabViewController.h"
#include "tabs/TabsCoordinator.h"

#include <QAbstractButton>
#include <QApplication>
#include <QScopeGuard>

namespace {

/// Where the user can insert one row, on a server that can be held up and over a line that can be cut.
class Place {
public:
    explicit Place(const TestDatabase &database) : relay(database.connection.port)
    {
        KeyRing::use();
        TestDatabase behindRelay = database;
        behindRelay.connection.port = relay.port();
        wait(ConnectionSecrets::store(behindRelay.connection, { behindRelay.password }));
        connect(behindRelay.connection);
    }
    virtual ~Place() = default;

    virtual void press() = 0;
    virtual void pressStop() = 0;
    virtual QWidget &view() = 0;
    virtual bool isRunning() const = 0;

    virtual void hold() = 0;
    virtual bool isHeld() const = 0;
    virtual void release() = 0;
    virtual int savedRows() = 0;
    /// By which the insert is known on the line.
    virtual QByteArray word() const { return "INSERT"; }

    void connect(const Connection &connection)
    {
        wait(connections.connect(connection));
        notifications().post(brindleConnected, { connection, *connections.currentSchema() });
    }

    /// As the user reads it.
    std::string outcome()
    {
        const QString texts = visibleTexts(&view()).join('\n');
        const std::pair<const char *, const char *> signs[] {
            { "not known whether", "unknown" }, { "cancelled", "stopped" },
            { "stopped", "stopped" },           { "failed", "failed" },
            { "Nothing was run", "refused" },
        };
        for (const auto &[sign, word] : signs) {
            if (texts.contains(sign, Qt::CaseInsensitive))
                return word;
        }
        return "done";
    }

    CuttingRelay relay;
    ConnectionManager connections;
};

/// On a table that the test can lock against writing.
class LedgerPlace : public Place {
public:
    LedgerPlace()
        : LedgerPlace(SQLTestDatabase(DatabaseType::postgresql, "CREATE TABLE t (id serial PRIMARY KEY, n int)"))
    {
    }

    void hold() override { wait(m_database.engine->execute("BEGIN; LOCK TABLE t IN SHARE MODE")); }
    bool isHeld() const override
    {
        return m_database.query("SELECT count(*) FROM pg_locks WHERE NOT granted AND relation = 't'::regclass") == "1";
    }
    void release() override { wait(m_database.engine->execute("COMMIT")); }
    int savedRows() override { return m_database.query("SELECT count(*) FROM t").toInt(); }

private:
    explicit LedgerPlace(const SQLTestDatabase &database) : Place(database), m_database(database) { }

    const SQLTestDatabase m_database;
};

class CollectionPlace : public Place {
public:
    CollectionPlace() : CollectionPlace(std::make_shared<MongoServer>()) { }

    void hold() override { m_server->holdBack("insert"); }
    bool isHeld() const override { return m_server->heldCount() == 1; }
    void release() override { m_server->release(); }
    int savedRows() override
    {
        const auto engine = std::make_shared<MongoEngine>(m_server->database().connection);
        wait(engine->connect());
        const MongoRequest all = MongoShellParser::parse("db.t.find()");
        return int(wait(engine->execute(all, MongoServer::databaseName)).rows->count());
    }
    QByteArray word() const override { return "insert"; }

private:
    explicit CollectionPlace(std::shared_ptr<MongoServer> server) : Place(server->database()), m_server(server) { }

    std::shared_ptr<MongoServer> m_server;
};

template <typename Tab, typename Server> class TabPlace : public Server {
public:
    TabPlace() { showAndActivate(&m_tab, 900, 600); }

    void press() override { m_tab.editor().executeQuery(); }
    void pressStop() override { m_tab.stopExecution(); }
    QWidget &view() override { return m_tab; }
    bool isRunning() const override { return m_tab.isExecuting(); }

private:
    TabsCoordinator m_tabs;

protected:
    Tab m_tab { TabModel { .connectionId = this->connections.activeConnection()->id }, m_tabs, this->connections };
};

struct SQLTabPlace final : TabPlace<SQLTabViewController, LedgerPlace> {
    SQLTabPlace() { m_tab.editor().setText("INSERT INTO t (n) VALUES (1)"); }
};

struct MongoTabPlace final : TabPlace<MongoQueryTabViewController, CollectionPlace> {
    MongoTabPlace() { m_tab.loadQuery("db.runCommand({insert: 't', documents: [{n: 1}]})", MongoServer::databaseName); }
};

struct CommitPlace final : TabPlace<SQLTabViewController, LedgerPlace> {
    CommitPlace()
    {
        wait(m_tab.editTableData(*connections.currentSchema()->find("public", "t")));
        clickButton(&m_tab, "Insert Row");
    }

    QByteArray word() const override { return "COMMIT"; }
    void press() override
    {
        if (QAbstractButton *commit = findButton(&m_tab, "Commit"))
            commit->click();
    }
};

class CellPlace final : public LedgerPlace {
public:
    CellPlace()
    {
        showAndActivate(&m_notebook, 900, 600);
        m_notebook.setFocus();
    }

    void press() override { m_notebook.runCurrentCell(); }
    void pressStop() override { m_notebook.stopAllCells(); }
    QWidget &view() override { return m_notebook; }
    bool isRunning() const override { return findButton(&m_notebook, "Stop"); }

private:
    NotebookViewController m_notebook {
        NotebookDocument {
            .cells
            = { { .id = NotebookCell::freshId(), .type = CellType::sql, .source = "INSERT INTO t (n) VALUES (1)" } } },
        NotebookSession { connections, connections.activeConnection()->id },
    };
};

struct Gesture {
    const char *name;
    std::function<void(Place &)> make;
    const char *outcome;
    int savedRows;
};

void waitUntilIdle(Place &place)
{
    ASSERT_TRUE(eventually([&place] { return !place.isRunning(); }));
}

const Gesture gestures[] {
    { "run", &Place::press, "done", 1 },
    { "run twice",
      [](Place &place) {
          // On a busy machine a run takes longer than a double click.
          const int usual = QApplication::doubleClickInterval();
          const auto restore = qScopeGuard([usual] { QApplication::setDoubleClickInterval(usual); });
          QApplication::setDoubleClickInterval(60'000);
          place.press();
          place.press();
          waitUntilIdle(place);
          place.press();
      },
      "done", 1 },
    { "stop early",
      [](Place &place) {
          place.hold();
          place.press();
          EXPECT_TRUE(eventually([&place] { return place.isHeld(); }));
          place.pressStop();
          waitUntilIdle(place);
          place.release();
      },
      "stopped", 0 },
    { "stop late",
      [](Place &place) {
          place.press();
          waitUntilIdle(place);
          place.pressStop();
      },
      "done", 1 },
    { "lose the line",
      [](Place &place) {
          place.relay.cutAt(place.word(), CuttingRelay::LastWord::delivered);
          place.press();
          waitUntilIdle(place);
          place.connect(*place.connections.activeConnection());
      },
      "unknown", 1 },
    { "switch away",
      [](Place &place) {
          place.hold();
          place.press();
          EXPECT_TRUE(eventually([&place] { return place.isHeld(); }));
          place.view().hide();
          place.release();
          waitUntilIdle(place);
          place.view().show();
      },
      "done", 1 },
};

template <typename Where> void tryAll(const char *place)
{
    for (const Gesture &gesture : gestures) {
        SCOPED_TRACE(QString("%1 in %2").arg(gesture.name, place).toStdString());
        Where where;
        gesture.make(where);
        waitUntilIdle(where);
        EXPECT_EQ(where.outcome(), gesture.outcome) << visibleTexts(&where.view()).join(" | ");
        EXPECT_FALSE(visibleTexts(&where.view()).contains("Stopping…"));
        EXPECT_EQ(where.savedRows(), gesture.savedRows);
    }
}

}

TEST(RunGestures, HaveTheSameTrueOutcomeWhereverTheyAreMade)
{
    QApplication::setDoubleClickInterval(400); // other tests are quicker than any hand
    tryAll<SQLTabPlace>("an SQL tab");
    tryAll<MongoTabPlace>("a MongoDB tab");
    tryAll<CellPlace>("a notebook's cell");
    tryAll<CommitPlace>("an edited table");
}
