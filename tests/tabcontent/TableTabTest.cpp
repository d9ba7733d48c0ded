#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "platform/waiting/Cause.h"
#include "support/CuttingRelay.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "support/ShownGrid.h"
#include "support/Widgets.h"
#include "tabcontent/ERDTabViewController.h"
#include "tabcontent/TableTabViewController.h"
#include "tabcontent/frame/PlaceholderTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tablemode/TableModeViewController.h"
#include "tablemode/structure/TableIndexesView.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Commands.h"
#include "ui/controls/SegmentedPicker.h"

#include <QClipboard>
#include <QDialog>
#include <QGuiApplication>
#include <QLineEdit>

namespace {

class TableTab : public testing::Test {
protected:
    TableTab()
    {
        m_tabs.activateConnection(m_database.connection.id);
        showAndActivate(&m_container);
    }
    ~TableTab() override { settings().remove(UserSettings::autoRefreshDataTab); }

    void connectTo(const Connection &connection)
    {
        wait(m_connections.connect(connection));
        notifications().post(brindleConnected, { connection, *m_connections.currentSchema() });
    }
    void open(bool isPreview = false, const std::optional<QString> &filter = {})
    {
        m_tabs.openTab(TabKind::table({ "main", "pets" }), isPreview, filter);
    }
    void leaveAndComeBack()
    {
        m_tabs.activateTabAtIndex(0);
        m_tabs.activateTabAtIndex(1);
    }
    ShownGrid grid() const { return ShownGrid(m_container.currentChild()); }
    QString shownIds() const
    {
        EXPECT_TRUE(eventually([this] { return !m_container.findChild<TableModeViewController *>()->isBusy(); }));
        return grid().column(0).join(' ');
    }

    SQLTestDatabase m_database { DatabaseType::sqlite,
                                 "CREATE TABLE pets (id INTEGER PRIMARY KEY, name TEXT);"
                                 "INSERT INTO pets VALUES (1, 'c'), (2, 'b'), (3, 'a')" };
    ConnectionManager m_connections { TestRun::makeFolder() + "/connections.json" };
    TabsCoordinator m_tabs;
    TabContentContainer m_container { m_tabs, [this](const TabModel &tab) -> TabViewController * {
                                         if (tab.kind.type() == TabKind::Type::table)
                                             return new TableTabViewController(tab, m_tabs, m_connections);
                                         return new PlaceholderTabViewController(tab, m_tabs);
                                     } };
};

TEST_F(TableTab, FillsOnceItsOwnConnectionIsThereAndKeepsItsSortOverAReconnect)
{
    open(false, "id > 1");
    Connection other = m_database.connection;
    other.id = QUuid::createUuid();
    {
        const Cause cause = Cause::current();
        const Cause::Resumption resumption(cause);
        Cause::noteInput(); // so this tab stays in front for a moment
        connectTo(other);
    }
    leaveAndComeBack();
    EXPECT_TRUE(visibleTexts(&m_container).contains("Not connected"));

    connectTo(m_database.connection);
    EXPECT_EQ(shownIds(), "2 3");
    EXPECT_EQ(std::get<TablePayload>(m_tabs.activeTab()->payload).initialFilter, std::nullopt);
    grid().clickHeader(1);
    EXPECT_EQ(shownIds(), "3 2");

    m_database.query("INSERT INTO pets VALUES (4, 'd')");
    connectTo(m_database.connection);
    EXPECT_EQ(shownIds(), "3 2 4");

    open(false, "id < 3");
    EXPECT_EQ(shownIds(), "1 2");
    EXPECT_EQ(std::get<TablePayload>(m_tabs.activeTab()->payload).initialFilter, std::nullopt);
}

TEST_F(TableTab, NeverSavesARowToTheDatabaseThatItsConnectionWasPointedAtSince)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    grid().click(0, 0);
    QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");

    SQLTestDatabase other(DatabaseType::sqlite,
                          "CREATE TABLE pets (id INTEGER PRIMARY KEY, name TEXT); INSERT INTO pets VALUES (1, 'c')");
    other.connection.id = m_database.connection.id;
    connectTo(other.connection);
    EXPECT_EQ(shownIds(), "1");
    clickButton(&m_container, "Save");
    EXPECT_EQ(shownIds(), "1");
    EXPECT_EQ(other.query("SELECT name FROM pets"), "c");
    EXPECT_TRUE(m_container.currentChild()->holdsUncommittedWork());

    clickButton(&m_container, "Close row");
    clickButton(waitForSheet(), "Discard");
    ASSERT_TRUE(eventually([this] { return !findButton(&m_container, "Close row"); }));
    grid().click(0, 0);
    QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");
    clickButton(&m_container, "Save");
    EXPECT_EQ(shownIds(), "1");
    EXPECT_EQ(other.query("SELECT name FROM pets"), "xc");
}

TEST_F(TableTab, AsksOnceAboutAllRowsThatAreNotSavedBeforeItCloses)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    for (const int row : { 0, 2 }) {
        grid().click(row, 0);
        QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");
    }
    m_tabs.closeActiveTab();
    QDialog *question = waitForSheet();
    EXPECT_TRUE(visibleTexts(question).contains("Discard the changes to 2 rows?"));
    EXPECT_FALSE(visibleTexts(question).filter("id = 1; id = 3").isEmpty());
    clickButton(question, "Discard");
    EXPECT_TRUE(eventually([this] { return m_tabs.activeTab()->kind.type() != TabKind::Type::table; }));
}

TEST_F(TableTab, SavingARowCountsAsRunningWork)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    EXPECT_FALSE(m_connections.unfinishedWork());
    grid().click(0, 0);
    QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");
    clickButton(&m_container, "Save");
    EXPECT_TRUE(m_connections.unfinishedWork());
    EXPECT_EQ(shownIds(), "1 2 3");
    EXPECT_FALSE(m_connections.unfinishedWork());
}

TEST_F(TableTab, KeepsARowEditOverAChangeOfItsTable)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    grid().click(0, 0);
    QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");

    const QString change = "ALTER TABLE pets ADD age INTEGER DEFAULT 7";
    m_database.query(change);
    wait(m_connections.refreshSchemaAfter(change));
    EXPECT_EQ(shownIds(), "1 2 3");
    EXPECT_EQ(grid().column(2).join(' '), "7 7 7");
    clickButton(&m_container, "Save");
    EXPECT_EQ(shownIds(), "1 2 3");
    EXPECT_EQ(m_database.query("SELECT name FROM pets WHERE id = 1"), "xc");
}

TEST_F(TableTab, AChangeOfTheSchemaDisturbsNeitherTheOpenRowNorAFilterThatIsBeingTyped)
{
    const auto changeSchema = [this](const QString &change) {
        m_database.query(change);
        wait(m_connections.refreshSchemaAfter(change));
        EXPECT_EQ(shownIds(), "1 2 3");
    };
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    grid().click(1, 0);
    clickButton(&m_container, "Filter");
    clickButton(&m_container, "Add filter");
    QTest::keyClicks(QApplication::focusWidget(), "ha");
    const QWidget *filter = QApplication::focusWidget();

    changeSchema("CREATE TABLE others (id INTEGER)");
    EXPECT_TRUE(findButton(&m_container, "Close row"));
    changeSchema("ALTER TABLE pets ADD age INTEGER DEFAULT 7");
    EXPECT_EQ(QApplication::focusWidget(), filter);
    EXPECT_EQ(grid().table()->currentIndex().row(), 1);
    QLineEdit *age = m_container.findChildren<QLineEdit *>().last();
    EXPECT_EQ(age->text(), "7");

    age->setFocus();
    changeSchema("UPDATE pets SET age = 8; ALTER TABLE pets ADD colour TEXT");
    QTest::keyClicks(QApplication::focusWidget(), "1");
    clickButton(&m_container, "Save");
    EXPECT_EQ(shownIds(), "1 2 3");
    EXPECT_EQ(m_database.query("SELECT group_concat(age) FROM pets"), "8,18,8");
}

TEST_F(TableTab, TellsOfTheIndexesThatOthersHaveMadeMeanwhile)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    auto *views = m_container.findChild<SegmentedPicker *>();
    views->setFocus();
    const auto hasIndex = [this] {
        const auto *list = m_container.findChild<TableIndexesView *>();
        return list && !visibleTexts(list).contains("No indexes found");
    };
    QTest::keyClick(views, Qt::Key_Right);
    QTest::keyClick(views, Qt::Key_Right);
    EXPECT_FALSE(hasIndex());
    m_database.query("CREATE INDEX named ON pets (name)");
    for (const Qt::Key key : { Qt::Key_Left, Qt::Key_Left, Qt::Key_Right, Qt::Key_Right }) // by way of the rows
        QTest::keyClick(views, key);
    EXPECT_TRUE(eventually(hasIndex));

    m_database.query("DROP INDEX named");
    leaveAndComeBack();
    EXPECT_TRUE(eventually([&] { return !hasIndex(); }));
}

TEST_F(TableTab, SaysWhenWhatItTellsOfTheTableMayHaveChanged)
{
    SQLTestDatabase database(DatabaseType::postgresql, "CREATE TABLE pets (id int PRIMARY KEY)");
    const CuttingRelay relay(database.connection.port);
    database.connection.port = relay.port();
    KeyRing::use();
    wait(ConnectionSecrets::store(database.connection, { database.password }));
    connectTo(database.connection);
    m_tabs.activateConnection(database.connection.id);
    m_tabs.openTab(TabKind::table({ "public", "pets" }), false);
    EXPECT_EQ(shownIds(), "");
    auto engine = m_connections.engineOf<SQLDatabaseEngine>(database.connection.id);
    const auto failTransaction = [&engine] {
        wait(engine->execute("BEGIN"));
        EXPECT_THROW(wait(engine->execute("SELECT 1 / 0")), DatabaseError);
    };
    failTransaction();

    const auto warns
        = [this] { return visibleTexts(&m_container).contains("This is what was read before, and may have changed."); };
    auto *views = m_container.findChild<SegmentedPicker *>();
    views->setFocus();
    QTest::keyClick(views, Qt::Key_Right);
    EXPECT_TRUE(eventually(warns));
    savePictures(&m_container, "structure-of-before");
    wait(engine->execute("ROLLBACK"));
    leaveAndComeBack();
    EXPECT_TRUE(eventually([&] { return !warns(); }));

    // A session that does not answer fails only after the next one has told all.
    QTest::keyClick(views, Qt::Key_Left);
    EXPECT_EQ(shownIds(), "");
    relay.fallSilent();
    QTest::keyClick(views, Qt::Key_Right);
    relay.answerAgain();
    connectTo(database.connection);
    const std::weak_ptr silent
        = std::exchange(engine, m_connections.engineOf<SQLDatabaseEngine>(database.connection.id));
    EXPECT_TRUE(eventually([&] { return silent.expired(); }));
    EXPECT_FALSE(warns());

    failTransaction();
    leaveAndComeBack();
    EXPECT_TRUE(eventually(warns));
    connectTo(database.connection);
    EXPECT_FALSE(warns());
}

TEST_F(TableTab, TheDiagramFollowsWhatOthersHaveMadeMeanwhile)
{
    connectTo(m_database.connection);
    ERDTabViewController diagram({ .connectionId = m_database.connection.id, .kind = TabKind::erd() }, m_tabs,
                                 m_connections);
    m_database.query("CREATE TABLE others (id INTEGER)");
    diagram.show();
    EXPECT_TRUE(eventually([this] { return m_connections.currentSchema()->find("main", "others"); }));
}

TEST_F(TableTab, CopiesAndExportsItsPageWhileThatShows)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    grid().table()->setFocus();
    EXPECT_TRUE(canDispatchCommand(Command::exportResults));
    EXPECT_TRUE(dispatchCommand(Command::copyTSV));
    EXPECT_TRUE(eventually([] { return QGuiApplication::clipboard()->text().contains("3\ta"); }));

    bool isOffered = true;
    QObject toolbar;
    notifications().observe(brindleAvailableCommandsChanged, &toolbar,
                            [&] { isOffered = canDispatchCommand(Command::exportResults); });
    auto *tabs = m_container.findChild<SegmentedPicker *>();
    tabs->setFocus();
    QTest::keyClick(tabs, Qt::Key_Right);
    EXPECT_TRUE(eventually([&] { return !isOffered; }));
    QTest::keyClick(tabs, Qt::Key_Left);
    EXPECT_TRUE(eventually([&] { return isOffered; }));
}

TEST_F(TableTab, StopsBeingAPreviewAtTheFirstSort)
{
    connectTo(m_database.connection);
    open(true);
    EXPECT_EQ(shownIds(), "1 2 3");
    grid().click(0, 0);
    EXPECT_TRUE(m_tabs.activeTab()->isPreview);
    grid().clickHeader(1);
    EXPECT_FALSE(m_tabs.activeTab()->isPreview);
}

TEST_F(TableTab, FetchesOnComingBackOnlyWhenSetToAndNothingIsTyped)
{
    connectTo(m_database.connection);
    open();
    EXPECT_EQ(shownIds(), "1 2 3");
    m_database.query("DELETE FROM pets WHERE id = 3");
    leaveAndComeBack();
    EXPECT_EQ(shownIds(), "1 2 3");

    settings().setValue(UserSettings::autoRefreshDataTab, true);
    leaveAndComeBack();
    EXPECT_EQ(shownIds(), "1 2");

    grid().click(0, 0);
    QTest::keyClicks(m_container.findChildren<QLineEdit *>().last(), "x");
    EXPECT_TRUE(m_container.currentChild()->holdsUncommittedWork());
    m_database.query("DELETE FROM pets WHERE id = 2");
    leaveAndComeBack();
    EXPECT_EQ(shownIds(), "1 2");
}

}
