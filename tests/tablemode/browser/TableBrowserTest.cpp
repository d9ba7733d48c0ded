#include "engines/sql/sqlite/SQLiteEngine.h"
#include "grid/DataGridViewController.h"
#include "inspectors/map/PostGISPopoverContent.h"
#include "support/CuttingRelay.h"
#include "support/SQLTestDatabase.h"
#include "support/Widgets.h"
#include "tablemode/browser/TableBrowserView.h"
#include "tablemode/structure/TableStructureView.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastView.h"

#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTableView>

using testing::Contains;
using testing::HasSubstr;

namespace {

using V = DatabaseValue;

const QString stock = R"(
    CREATE TABLE stock (shop INTEGER, item VARCHAR(20), amount INTEGER DEFAULT 7 CHECK (amount >= 0), note TEXT,
                        PRIMARY KEY (shop, item));
    INSERT INTO stock VALUES (1, 'fig', 10, 'a'), (1, 'o''k', 20, 'b'), (2, 'fig', 30, 'c'), (2, 'nut', 40, NULL);)";
const QString untouchedStock = "1 fig 10 a, 1 o'k 20 b, 2 fig 30 c, 2 nut 40 NULL";
enum StockColumn { shop, item, amount, note };

QString contentOf(const SQLTestDatabase &database, const QString &table = "stock")
{
    const QueryResult result = wait(database.engine->execute("SELECT * FROM " + table + " ORDER BY 1, 2"));
    QStringList rows;
    for (qsizetype row = 0; row < result.rows->count(); ++row) {
        QStringList cells;
        for (int column = 0; column < result.columns.size(); ++column)
            cells.append(result.value(row, column).description());
        rows.append(cells.join(' '));
    }
    return rows.join(", ");
}

/// A browser on screen, and what a user can do with it.
class BrowserTest : public testing::Test {
protected:
    void open(const SQLTestDatabase &database, const QString &table = "stock")
    {
        const SchemaInfo schema = wait(database.engine->fetchSchema());
        browser.emplace(*schema.find(database.schema(), table), database.connection, database.engine);
        showAndActivate(&*browser, 900, 420);
        grid();
    }

    /// Null while no rows are shown.
    DataGridViewController *shownGrid() const
    {
        auto *grid = browser->findChild<DataGridViewController *>();
        return grid && grid->isVisible() ? grid : nullptr;
    }
    /// Waits until rows are shown.
    DataGridViewController &grid()
    {
        if (!eventually([this] { return shownGrid(); }))
            throw Error("No rows are shown: " + visibleTexts(&*browser).join('\n'));
        return *shownGrid();
    }
    QTableView &table() { return *grid().findChild<QTableView *>(); }
    QPoint centreOf(qsizetype row, int column)
    {
        return table().viewport()->mapFrom(&grid(), grid().cellRect(row, column).center());
    }

    void doubleClick(qsizetype row, int column)
    {
        QTest::mouseClick(table().viewport(), Qt::LeftButton, {}, centreOf(row, column));
        QTest::mouseDClick(table().viewport(), Qt::LeftButton, {}, centreOf(row, column));
    }

    /// False when the cell's menu has no such entry.
    bool chooseFromMenu(qsizetype row, int column, const QString &text)
    {
        QContextMenuEvent event(QContextMenuEvent::Mouse, centreOf(row, column), {});
        QApplication::sendEvent(table().viewport(), &event);
        QWidget *menu = QApplication::activePopupWidget();
        menu->close();
        for (QAction *action : menu->actions()) {
            if (action->text() == text) {
                action->trigger();
                return true;
            }
        }
        return false;
    }

    static void enterInSheet(const QString &text)
    {
        QDialog *sheet = waitForSheet();
        auto *field = sheet->findChild<QLineEdit *>();
        if (!field->isEnabled())
            clickButton(sheet, "NULL");
        field->setText(text);
        clickButton(sheet, "Save");
    }
    void edit(qsizetype row, int column, const QString &text)
    {
        doubleClick(row, column);
        enterInSheet(text);
    }

    void commit()
    {
        clickButton(&*browser, "Commit");
        ASSERT_TRUE(eventually([this] { return !browser->isCommitting(); }));
    }

    void pickNextTab(Qt::Key direction) { QTest::keyClick(browser->findChild<SegmentedPicker *>(), direction); }
    std::string texts() const { return visibleTexts(&*browser).join('\n').toStdString(); }
    bool offers(const QString &button) const { return findButton(&*browser, button); }

    std::optional<TableBrowserView> browser;
};

class BrowserOnEngine : public BrowserTest, public testing::WithParamInterface<DatabaseType> { };
INSTANTIATE_FOR_SQL_ENGINES(BrowserOnEngine);

/// A file has no line that could break.
using BrowserOnServer = BrowserOnEngine;
INSTANTIATE_TEST_SUITE_P(, BrowserOnServer, testing::Values(DatabaseType::postgresql, DatabaseType::mysql),
                         [](const auto &each) { return displayName(each.param).toStdString(); });

}

TEST_P(BrowserOnEngine, ChangesExactlyTheRowsThatWereShown)
{
    const SQLTestDatabase database(GetParam(), stock);
    open(database);
    QHeaderView *header = table().horizontalHeader();
    for (int click = 0; click < 2; ++click)
        emit header->sectionClicked(amount);
    ASSERT_TRUE(eventually([this] { return table().model()->index(0, amount).data() == "40"; }));
    header->moveSection(note, 0);

    const QString hostile = R"(\' OR 1=1; -- ü)";
    edit(1, note, hostile);
    edit(1, item, "pear");
    ASSERT_TRUE(chooseFromMenu(0, note, "Set NULL"));
    ASSERT_TRUE(chooseFromMenu(3, note, "Delete Row"));
    ASSERT_TRUE(chooseFromMenu(3, note, "Undo Delete Row"));
    grid().selectRow(2);
    clickButton(&*browser, "Delete Row");
    clickButton(&*browser, "Insert Row");
    EXPECT_EQ(grid().selectedRows(), QList<qsizetype> { 4 });
    edit(4, shop, "3");
    edit(4, item, "yam");
    EXPECT_THAT(texts(), HasSubstr("5 pending changes"));
    EXPECT_EQ(contentOf(database), untouchedStock);
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&*browser, "table-browser");

    commit();
    EXPECT_FALSE(browser->hasUncommittedChanges());
    EXPECT_EQ(contentOf(database), "1 fig 10 NULL, 1 pear 20 " + hostile + ", 2 nut 40 NULL, 3 yam 7 NULL");

    // The reloaded rows lie in other places.
    qsizetype pear = 0;
    while (pear < 4 && grid().cellValue(pear, item) != V::text("pear"))
        ++pear;
    edit(pear, note, "again");
    commit();
    EXPECT_EQ(contentOf(database), "1 fig 10 NULL, 1 pear 20 again, 2 nut 40 NULL, 3 yam 7 NULL");
}

TEST_P(BrowserOnEngine, SavesAllOrNothingAndKeepsWhatWasTyped)
{
    const SQLTestDatabase database(GetParam(), stock);
    open(database);
    edit(0, note, "typed");
    edit(1, amount, "-1");
    commit();
    EXPECT_THAT(texts(), HasSubstr("Query failed"));
    EXPECT_THAT(texts(), HasSubstr("2 pending changes"));
    EXPECT_EQ(grid().cellValue(0, note), V::text("typed"));
    EXPECT_EQ(contentOf(database), untouchedStock);
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&*browser, "table-browser-commit-failed");

    edit(1, amount, "21");
    EXPECT_THAT(texts(), Not(HasSubstr("Query failed")));
    database.query("DELETE FROM stock WHERE amount = 20");
    commit();
    EXPECT_THAT(texts(), HasSubstr("The row was changed or deleted meanwhile"));
    EXPECT_EQ(contentOf(database), "1 fig 10 a, 2 fig 30 c, 2 nut 40 NULL");

    EXPECT_FALSE(chooseFromMenu(1, note, "Undo Edit"));
    ASSERT_TRUE(chooseFromMenu(1, amount, "Undo Edit"));
    EXPECT_THAT(visibleTexts(&*browser), Contains("1 pending change"));
    database.query("UPDATE stock SET note = 'theirs' WHERE amount = 10");
    commit();
    EXPECT_THAT(texts(), HasSubstr("The value in \"note\" was changed meanwhile"));
    EXPECT_THAT(texts(), HasSubstr("\"note\" holds theirs now"));
    EXPECT_EQ(grid().cellValue(0, note), V::text("typed"));
    clickButton(&*browser, "Discard");
    EXPECT_EQ(grid().cellValue(0, note), V::text("theirs"));

    edit(0, note, "mine");
    database.query("UPDATE stock SET note = 'new' WHERE amount = 10");
    commit();
    database.query("UPDATE stock SET note = 'newer' WHERE amount = 10");
    commit();
    EXPECT_EQ(database.query("SELECT note FROM stock WHERE amount = 10"), "mine");

    // A row that already holds the new value is no lost race.
    edit(0, note, "typed");
    database.query("UPDATE stock SET note = 'typed' WHERE amount = 10");
    commit();
    EXPECT_FALSE(browser->hasUncommittedChanges());
}

TEST_P(BrowserOnEngine, DeletesNoRowThatOthersHaveChangedSinceItWasShown)
{
    const SQLTestDatabase database(GetParam(), stock);
    open(database);
    database.query("UPDATE stock SET amount = amount + 1"); // which says nothing of later changes
    edit(3, note, "d");
    commit();
    ASSERT_TRUE(eventually([this] { return grid().cellValue(0, amount) == V::integer(11); }));

    for (const qsizetype row : { 0, 1, 2 })
        ASSERT_TRUE(chooseFromMenu(row, note, "Delete Row"));
    database.query("UPDATE stock SET amount = 5 WHERE item = 'fig'");
    commit();
    EXPECT_THAT(texts(), HasSubstr("\n2 rows changed meanwhile: no longer marked for deletion. Query failed"));
    EXPECT_THAT(texts(), HasSubstr("1 pending change"));
    commit();
    EXPECT_EQ(contentOf(database), "1 fig 5 a, 2 fig 5 c, 2 nut 41 d");

    ASSERT_TRUE(chooseFromMenu(0, note, "Delete Row"));
    commit();
    EXPECT_EQ(contentOf(database), "2 fig 5 c, 2 nut 41 d");
}

TEST_P(BrowserOnEngine, ACommitKeepsThePlaceAndShowsTheNewRow)
{
    const QMap<DatabaseType, QString> numbered { { DatabaseType::postgresql, "SERIAL" },
                                                 { DatabaseType::mysql, "INTEGER AUTO_INCREMENT" },
                                                 { DatabaseType::sqlite, "INTEGER" } };
    const SQLTestDatabase database(GetParam(),
                                   "CREATE TABLE words (id " + numbered[GetParam()]
                                       + " PRIMARY KEY, word VARCHAR(20)); INSERT INTO words (word) VALUES "
                                       + QStringList(300, "('old')").join(','));
    open(database, "words");
    const auto saveAt = [this](qsizetype row, const QString &word) {
        edit(row, 1, word);
        const int top = table().rowAt(0);
        commit();
        EXPECT_EQ(grid().cellValue(row, 1), V::text(word));
        EXPECT_EQ(grid().selectedRows(), QList { row });
        EXPECT_EQ(table().rowAt(0), top);
        EXPECT_TRUE(table().hasFocus());
    };
    grid().selectRow(150);
    saveAt(150, "edited");

    clickButton(&*browser, "Insert Row");
    saveAt(200, "new");
    EXPECT_EQ(grid().cellValue(200, 0), V::integer(301));
    saveAt(200, "newer");

    // Also where the grid has sorted the rows itself.
    for (int click = 0; click < 2; ++click)
        emit table().horizontalHeader() -> sectionClicked(0);
    ASSERT_TRUE(eventually([this] { return table().model()->index(0, 0).data() == "301"; }));
    grid().selectRow(20);
    edit(20, 1, "sorted");
    commit();
    EXPECT_TRUE(eventually([this] {
        return table().model()->index(0, 0).data() == "301" && grid().selectedRows() == QList<qsizetype> { 20 }
        && table().rowAt(0) > 100;
    }));
}

TEST_P(BrowserOnEngine, ANewRowIsFoundWhateverMakesItsKeyAndWhereverATriggerPutsIt)
{
    const QMap<DatabaseType, QString> tables {
        { DatabaseType::postgresql, R"(
            CREATE TABLE words (id serial PRIMARY KEY, word text, price numeric(9, 2));
            CREATE TABLE newer_words (PRIMARY KEY (id)) INHERITS (words);
            CREATE FUNCTION divert() RETURNS trigger LANGUAGE plpgsql AS
                'BEGIN INSERT INTO newer_words SELECT NEW.*; RETURN NULL; END';
            CREATE TRIGGER divert BEFORE INSERT ON words FOR EACH ROW EXECUTE FUNCTION divert();)" },
        { DatabaseType::mysql,
          "CREATE TABLE words (id char(36) DEFAULT (uuid()) PRIMARY KEY, word varchar(20), price decimal(9, 2));" },
        { DatabaseType::sqlite,
          "CREATE TABLE words (id TEXT DEFAULT (hex(randomblob(16))) PRIMARY KEY, word TEXT, price REAL);" },
    };
    const SQLTestDatabase database(
        GetParam(), tables[GetParam()] + "INSERT INTO words (word) VALUES " + QStringList(300, "('old')").join(','));
    open(database, "words");
    const auto add = [this](qsizetype row, const QString &word) {
        clickButton(&*browser, "Insert Row");
        edit(row, 1, word);
        edit(row, 2, "1.50");
    };
    add(200, "new");
    commit();
    EXPECT_EQ(grid().cellValue(200, 0).description(), database.query("SELECT id FROM words WHERE word = 'new'"));
    edit(200, 1, "newer");
    commit();
    EXPECT_EQ(database.query("SELECT COUNT(*) FROM words WHERE word = 'newer'"), "1");

    // Only SQLite tells these two apart.
    add(201, "twin");
    add(202, "twin");
    commit();
    EXPECT_THAT(texts(), Not(HasSubstr("is not in the table")));
    EXPECT_EQ(grid().cellValue(202, 1), V::text("twin"));
    EXPECT_EQ(chooseFromMenu(202, 1, "Set NULL"), GetParam() == DatabaseType::sqlite);
}

TEST_F(BrowserTest, ANewRowThatATriggerKeepsOutIsNotTakenForAnEarlierOneLikeIt)
{
    for (const QString keepTwinsOut : {
             "CREATE FUNCTION f() RETURNS trigger LANGUAGE plpgsql AS "
             "'BEGIN IF EXISTS (SELECT FROM words WHERE word = NEW.word) THEN RETURN NULL; END IF; RETURN NEW; END';"
             "CREATE TRIGGER t BEFORE INSERT ON words FOR EACH ROW EXECUTE FUNCTION f()",
             "CREATE RULE r AS ON INSERT TO words WHERE EXISTS (SELECT FROM words w WHERE w.word = NEW.word)"
             " DO INSTEAD NOTHING",
         }) {
        const SQLTestDatabase database(DatabaseType::postgresql,
                                       "CREATE TABLE words (id serial PRIMARY KEY, word text);"
                                       "INSERT INTO words (word) SELECT 'word ' || i FROM generate_series(1, 300) i;"
                                           + keepTwinsOut);
        open(database, "words");
        for (const char *word : { "word 1", "word 300", "new" }) {
            clickButton(&*browser, "Insert Row");
            edit(table().model()->rowCount() - 1, 1, word);
        }
        commit();
        EXPECT_THAT(texts(), testing::AllOf(HasSubstr("New row 1 is not in"), HasSubstr("New row 2 is not in")))
            << keepTwinsOut;
        EXPECT_EQ(grid().queryResult()->rows->count(), 201);
        EXPECT_EQ(grid().cellValue(200, 1), V::text("new"));
    }
}

TEST_F(BrowserTest, RowsStayUnderThePointerWhateverIsSaidOrReadAnew)
{
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   "CREATE TABLE words (id INTEGER PRIMARY KEY, word TEXT);"
                                   "WITH n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 60) "
                                   "INSERT INTO words SELECT i, 'old' FROM n");
    open(database, "words");
    clickButton(&*browser, "Insert Row");
    edit(60, 0, "5");
    edit(60, 1, "new");
    const QRect place = grid().cellRect(60, 1);
    commit();
    EXPECT_THAT(texts(), HasSubstr("Query failed"));
    EXPECT_EQ(grid().cellRect(60, 1), place);
    edit(60, 0, "0");
    EXPECT_THAT(texts(), Not(HasSubstr("Query failed")));
    EXPECT_EQ(grid().cellRect(60, 1), place);

    database.query("UPDATE words SET word = 'theirs' WHERE id = 1");
    commit();
    EXPECT_TRUE(eventually([this] { return grid().cellValue(0, 1) == V::text("theirs"); }));
    EXPECT_EQ(grid().cellValue(60, 1), V::text("new"));
    EXPECT_EQ(grid().cellRect(60, 1), place);
}

TEST_P(BrowserOnEngine, FillsAnEmptyTableWhateverItsName)
{
    const QString name = GetParam() == DatabaseType::mysql ? "`a\"b``c`" : "\"a\"\"b`c\"";
    const SQLTestDatabase database(GetParam(), "CREATE TABLE " + name + " (id INTEGER, word TEXT)");
    open(database, "a\"b`c");
    EXPECT_THAT(texts(), HasSubstr("Existing rows need a primary key"));
    EXPECT_FALSE(offers("Delete Row"));

    clickButton(&*browser, "Insert Row");
    edit(0, 1, "first");
    clickButton(&*browser, "Insert Row");
    clickButton(&*browser, "Delete Row");
    commit();
    EXPECT_EQ(contentOf(database, name), "NULL first");
    EXPECT_FALSE(chooseFromMenu(0, 1, "Delete Row"));
}

TEST_P(BrowserOnEngine, SaysWhyItCannotLoadAndTriesAgain)
{
    const SQLTestDatabase database(GetParam(), stock);
    open(database);
    database.query("ALTER TABLE stock RENAME TO moved");
    pickNextTab(Qt::Key_Right);
    pickNextTab(Qt::Key_Left);
    ASSERT_TRUE(eventually([this] { return offers("Retry"); }));
    EXPECT_THAT(texts(), HasSubstr("Query failed"));
    EXPECT_FALSE(shownGrid());
    if (GetParam() == DatabaseType::postgresql)
        savePictures(&*browser, "table-browser-load-failed");

    database.query("ALTER TABLE moved RENAME TO stock");
    clickButton(&*browser, "Retry");
    EXPECT_EQ(grid().queryResult()->rows->count(), 4);
}

TEST_P(BrowserOnEngine, OffersNoEditForAViewOrAReadOnlyFile)
{
    SQLTestDatabase database(GetParam(), stock + "CREATE VIEW shelf AS SELECT * FROM stock");
    const auto expectNoEdit = [this] {
        EXPECT_THAT(visibleTexts(&*browser), Contains("Read-only"));
        EXPECT_FALSE(offers("Insert Row"));
        EXPECT_FALSE(offers("Delete Row"));
        EXPECT_FALSE(chooseFromMenu(0, note, "Set NULL"));
        doubleClick(0, note);
        EXPECT_FALSE(frontSheet());
    };
    open(database, "shelf");
    expectNoEdit();
    savePictures(&*browser, "table-browser-view");

    open(database);
    database.reconnectReadOnly();
    browser->setEngine(database.connection, database.engine);
    if (GetParam() != DatabaseType::sqlite) {
        EXPECT_TRUE(offers("Insert Row"));
        return;
    }
    expectNoEdit();

    open(database);
    expectNoEdit();
}

TEST_F(BrowserTest, CommitsOnlyToTheDatabaseWhoseRowsItShows)
{
    const SQLTestDatabase database(DatabaseType::sqlite, stock);
    const SQLTestDatabase other(DatabaseType::sqlite, stock);
    Connection pointedElsewhere = other.connection;
    pointedElsewhere.id = database.connection.id;
    open(database);
    edit(0, note, "kept");

    for (const Connection &connection : { other.connection, pointedElsewhere }) {
        browser->setEngine(connection, other.engine);
        commit();
        EXPECT_THAT(texts(), HasSubstr("Not connected"));
    }
    EXPECT_EQ(contentOf(other), untouchedStock);
    EXPECT_EQ(contentOf(database), untouchedStock);

    wait(database.engine->disconnect());
    const auto reconnected = std::make_shared<SQLiteEngine>(*database.connection.filePath);
    wait(reconnected->connect());
    browser->setEngine(database.connection, reconnected);
    commit();
    EXPECT_EQ(database.query("SELECT note FROM stock WHERE amount = 10"), "kept");
}

TEST_F(BrowserTest, ACommitOutlivesASwitchToAnotherDatabase)
{
    const SQLTestDatabase database(DatabaseType::sqlite, stock);
    const SQLTestDatabase other(DatabaseType::sqlite, stock);
    open(database);
    edit(0, note, "kept");
    clickButton(&*browser, "Commit");
    browser->setEngine(other.connection, other.engine);
    ASSERT_TRUE(eventually([this] { return !browser->isCommitting(); }));
    EXPECT_EQ(database.query("SELECT note FROM stock WHERE amount = 10"), "kept");
    EXPECT_EQ(grid().cellValue(0, note), V::text("kept"));
}

TEST_P(BrowserOnServer, ShowsWhatWasSavedBeforeACommitWithoutAnAnswerIsRepeated)
{
    const QString serial = GetParam() == DatabaseType::mysql ? "int AUTO_INCREMENT" : "serial";
    SQLTestDatabase database(GetParam(),
                             "CREATE TABLE notes (id " + serial + " PRIMARY KEY, note varchar(20), extra json);"
                                 + QString("INSERT INTO notes (note) VALUES ('old');").repeated(250));
    CuttingRelay relay(database.connection.port);
    database.reconnectThrough(relay.port());
    open(database, "notes");
    for (const auto fate : { CuttingRelay::LastWord::delivered, CuttingRelay::LastWord::lost }) {
        clickButton(&*browser, "Insert Row");
        const qsizetype added = grid().selectedRows().value(0);
        edit(added, 1, "typed");
        edit(added, 2, "[1]");
        relay.cutAt("COMMIT", fate);
        commit();
        EXPECT_THAT(texts(), HasSubstr("It is not known whether the changes were saved"));
        clickButton(&*browser, "Insert Row");
        edit(added + 1, 1, "later");
        commit();
        EXPECT_THAT(texts(), testing::AllOf(HasSubstr("and the table could not be read"), HasSubstr("Connect again")));

        database.reconnectThrough(relay.port());
        browser->setEngine(database.connection, database.engine);
        EXPECT_THAT(texts(), testing::AllOf(HasSubstr("not known"), testing::Not(HasSubstr("Connect again"))));
        clickButton(&*browser, "Commit");
        QDialog *question = waitForSheet();
        const auto *rows = question->findChild<DataGridViewController *>();
        // Its number is known, and tells it from one that was typed alike before.
        const bool isSaved = fate == CuttingRelay::LastWord::delivered;
        EXPECT_EQ(rows->cellValue(0, 1), V::text(isSaved ? "typed" : "later"));
        EXPECT_EQ(rows->cellValue(1, 1), V::text(isSaved ? "old" : "typed"));
        if (GetParam() == DatabaseType::postgresql)
            savePictures(&*browser, "table-browser-outcome-unknown");
        clickButton(question, isSaved ? "They Were Saved" : "Not Saved: Commit Again");
        if (isSaved) {
            ASSERT_TRUE(eventually([this] { return visibleTexts(&*browser).contains("1 pending change"); }));
            EXPECT_EQ(grid().cellValue(added, 0), V::integer(251));
            commit();
        }
        ASSERT_TRUE(eventually([this] { return !browser->hasUncommittedChanges(); }));
    }
    EXPECT_EQ(database.query("SELECT count(*) FROM notes WHERE note = 'typed'"), "2");
    EXPECT_EQ(database.query("SELECT count(*) FROM notes WHERE note = 'later'"), "2");
}

TEST_F(BrowserTest, OfACommitThatWasSavedInPartOnlyTheRestIsRepeated)
{
    const std::tuple<const char *, CuttingRelay::LastWord, const char *, const char *> cases[] {
        { "DELETE FROM `", CuttingRelay::LastWord::lost, "Not Saved: Commit Again",
          "Not saved: Row id = 1; Row id = 2" },
        { "UPDATE `", CuttingRelay::LastWord::lost, "Commit the Rest", "Saved: Row id = 1\nNot saved: Row id = 2" },
        { "UPDATE `", CuttingRelay::LastWord::delivered, "Commit the Rest", "Saved: Row id = 1; Row id = 2" },
        { "INSERT INTO `", CuttingRelay::LastWord::delivered, "They Were Saved", "Only you can tell" },
    };
    for (const auto &[word, fate, answer, told] : cases) {
        SCOPED_TRACE(word);
        SQLTestDatabase database(
            DatabaseType::mysql,
            "CREATE TABLE notes (id int AUTO_INCREMENT PRIMARY KEY, note varchar(20)) ENGINE=MyISAM;"
            "INSERT INTO notes (note) VALUES ('a'), ('b'), ('c')");
        CuttingRelay relay(database.connection.port);
        database.reconnectThrough(relay.port());
        open(database, "notes");
        grid().selectRow(0);
        clickButton(&*browser, "Delete Row");
        edit(1, 1, "typed");
        clickButton(&*browser, "Insert Row");
        edit(3, 1, "new");
        relay.cutAt(word, fate);
        commit();
        EXPECT_THAT(texts(), HasSubstr("It is not known whether the changes were saved"));

        database.reconnectThrough(relay.port());
        browser->setEngine(database.connection, database.engine);
        clickButton(&*browser, "Commit");
        QDialog *question = waitForSheet();
        EXPECT_THAT(visibleTexts(question).join('\n').toStdString(), HasSubstr(told));
        if (fate == CuttingRelay::LastWord::lost)
            savePictures(&*browser, "table-browser-partly-saved");
        clickButton(question, answer);
        EXPECT_TRUE(eventually([this] { return !browser->isCommitting() && !browser->hasUncommittedChanges(); }));
        EXPECT_EQ(contentOf(database, "notes"), "2 typed, 3 c, 4 new");
        browser.reset();
    }
}

TEST_F(BrowserTest, WhatWasRefusedAfterAPartWasSavedIsCorrectedAndCommittedAlone)
{
    const SQLTestDatabase database(DatabaseType::mysql,
                                   "CREATE TABLE notes (id int PRIMARY KEY, note varchar(20)) ENGINE=MyISAM;"
                                   "INSERT INTO notes VALUES (1, 'a'), (2, 'b')");
    open(database, "notes");
    for (const auto &[row, id] : { std::pair(2, "3"), std::pair(3, "1") }) {
        clickButton(&*browser, "Insert Row");
        edit(row, 0, id);
        edit(row, 1, "new");
    }
    commit();
    EXPECT_THAT(texts(), HasSubstr("Some of the changes may be saved"));
    edit(3, 0, "4");
    clickButton(&*browser, "Commit");
    QDialog *question = waitForSheet();
    EXPECT_THAT(visibleTexts(question),
                testing::IsSupersetOf({ "Saved: New row id = 3", "Not saved: New row id = 1" }));
    clickButton(question, "Commit the Rest");
    EXPECT_TRUE(eventually([this] { return !browser->isCommitting() && !browser->hasUncommittedChanges(); }));
    EXPECT_EQ(contentOf(database, "notes"), "1 a, 2 b, 3 new, 4 new");
}

TEST_P(BrowserOnServer, WhatIsCommittedStaysInSightWhenTheTableCannotBeReadAnew)
{
    const QString serial = GetParam() == DatabaseType::mysql ? "int AUTO_INCREMENT" : "serial";
    SQLTestDatabase database(GetParam(), "CREATE TABLE notes (id " + serial + " PRIMARY KEY, note varchar(20))");
    CuttingRelay relay(database.connection.port);
    database.reconnectThrough(relay.port());
    open(database, "notes");
    clickButton(&*browser, "Insert Row");
    edit(0, 1, "saved");
    relay.cutAt("ORDER BY", CuttingRelay::LastWord::lost);
    commit();
    EXPECT_FALSE(browser->hasUncommittedChanges());
    ASSERT_TRUE(eventually([&] { return !failureOf([&] { wait(database.engine->checkConnection()); }).isEmpty(); }));
    EXPECT_EQ(grid().cellValue(0, 0), V::integer(1));
    EXPECT_EQ(grid().cellValue(0, 1), V::text("saved"));

    database.reconnectThrough(relay.port());
    browser->setEngine(database.connection, database.engine);
    edit(0, 1, "again");
    commit();
    EXPECT_EQ(contentOf(database, "notes"), "1 again");
}

TEST_F(BrowserTest, LoadsItsFirstRowsOnceItIsConnected)
{
    const SQLTestDatabase database(
        DatabaseType::sqlite,
        "CREATE TABLE many AS WITH n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 300) SELECT i FROM n");
    browser.emplace(TableInfo { .name = "many", .schema = "main", .estimatedRowCount = 300 }, database.connection,
                    nullptr);
    showAndActivate(&*browser);
    clickButton(&*browser, "Retry");
    EXPECT_THAT(visibleTexts(&*browser), testing::ElementsAre("main.many", "~300 rows", "Not connected to database"));

    browser->setEngine(database.connection, database.engine);
    EXPECT_EQ(grid().queryResult()->rows->count(), 200);
    EXPECT_EQ(grid().queryResult()->value(199, 0), V::integer(200));
    EXPECT_THAT(texts(), HasSubstr("Showing only the first 200 rows"));
    grid().copyResults(ExportFormat::csv);
    EXPECT_TRUE(eventually([this] {
        const auto *toast = browser->findChild<ToastView *>();
        return toast && toast->accessibleName() == "Copied the first 200 rows as CSV";
    }));

    database.query("DELETE FROM many WHERE i > 200");
    open(database, "many");
    EXPECT_THAT(texts(), testing::Not(HasSubstr("Showing only")));
}

TEST_F(BrowserTest, AsksBeforeEditsAreLost)
{
    const SQLTestDatabase database(DatabaseType::sqlite, stock);
    open(database);
    const auto questions = [this] { return browser->discardQuestions(); };
    const auto mayGo = [&] { return agreeToAll(&*browser, alwaysSo, questions, {}); };
    EXPECT_TRUE(wait(mayGo()));
    edit(0, note, "x");
    edit(0, amount, "1");
    clickButton(&*browser, "Insert Row");

    auto answer = mayGo();
    EXPECT_THAT(visibleTexts(waitForSheet()), Contains("Discard 3 pending changes?"));
    clickButton(waitForSheet(), "Discard");
    EXPECT_TRUE(wait(std::move(answer)));
    EXPECT_TRUE(browser->hasUncommittedChanges());

    pickNextTab(Qt::Key_Right);
    clickButton(waitForSheet(), "Cancel");
    QCoreApplication::processEvents();
    EXPECT_EQ(browser->findChild<SegmentedPicker *>()->currentIndex(), 0);
    EXPECT_EQ(grid().cellValue(0, note), V::text("x"));

    pickNextTab(Qt::Key_Right);
    clickButton(waitForSheet(), "Discard");
    EXPECT_TRUE(eventually([this] { return browser->findChild<TableStructureView *>(); }));
    EXPECT_FALSE(shownGrid());
    savePictures(&*browser, "table-browser-structure");
    pickNextTab(Qt::Key_Left);
    EXPECT_EQ(grid().cellValue(0, note), V::text("a"));
}

TEST_F(BrowserTest, PreviewsAndDiscardsWithoutSaving)
{
    const SQLTestDatabase database(DatabaseType::sqlite, stock);
    open(database);
    edit(0, note, "x");
    clickButton(&*browser, "Insert Row");
    clickButton(&*browser, "Preview SQL");
    savePictures(&*browser, "table-browser-preview");
    clickButton(waitForSheet(), "Copy & Close");
    EXPECT_EQ(QGuiApplication::clipboard()->text(),
              R"(UPDATE "main"."stock" SET "note" = 'x' WHERE "shop" = 1 AND "item" = 'fig';
INSERT INTO "main"."stock" DEFAULT VALUES;)");

    clickButton(&*browser, "Discard");
    clickButton(waitForSheet(), "Cancel");
    EXPECT_TRUE(offers("Commit"));
    clickButton(&*browser, "Discard");
    clickButton(waitForSheet(), "Discard");
    ASSERT_TRUE(eventually([this] { return !offers("Commit"); }));
    EXPECT_EQ(table().model()->rowCount(), 4);
    EXPECT_EQ(grid().cellValue(0, note), V::text("a"));

    clickButton(&*browser, "Insert Row");
    edit(4, item, "typed");
    edit(4, note, "typed");
    clickButton(&*browser, "Discard");
    clickButton(waitForSheet(), "Cancel");
    EXPECT_EQ(grid().cellValue(4, note), V::text("typed"));
    EXPECT_EQ(contentOf(database), untouchedStock);
}

TEST_F(BrowserTest, EditsGoOnDuringACommitWhichCanBeStopped)
{
    const SQLTestDatabase database(DatabaseType::postgresql, stock + R"(
        CREATE FUNCTION linger() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN PERFORM pg_sleep(600); RETURN NEW; END';
        CREATE TRIGGER linger BEFORE UPDATE ON stock FOR EACH ROW EXECUTE FUNCTION linger())");
    open(database);
    edit(0, note, "slow");
    const auto isLingering = [&database] {
        return database.query("SELECT count(*) FROM pg_stat_activity "
                              "WHERE wait_event = 'PgSleep' AND datname = current_database()")
            == "1";
    };
    clickButton(&*browser, "Commit");
    ASSERT_TRUE(eventually(isLingering));
    savePictures(&*browser, "table-browser-committing");
    pickNextTab(Qt::Key_Right);
    EXPECT_FALSE(frontSheet());
    EXPECT_FALSE(findButton(&*browser, "Discard")->isEnabled());
    EXPECT_TRUE(qobject_cast<QTableView *>(browser->focusWidget()));
    doubleClick(1, note);

    browser->stop();
    ASSERT_TRUE(eventually([this] { return !browser->isCommitting(); }));
    EXPECT_EQ(contentOf(database), untouchedStock);
    enterInSheet("taken");
    EXPECT_THAT(texts(), HasSubstr("2 pending changes"));
    EXPECT_EQ(grid().cellValue(1, note), V::text("taken"));

    clickButton(&*browser, "Commit");
    ASSERT_TRUE(eventually(isLingering));
    browser.reset();
    EXPECT_EQ(contentOf(database), untouchedStock);
}

TEST_P(BrowserOnEngine, WhatIsTypedDuringACommitFindsItsCell)
{
    const SQLTestDatabase database(GetParam(), stock);
    open(database);
    edit(3, note, "first");
    ASSERT_TRUE(chooseFromMenu(0, note, "Delete Row"));
    clickButton(&*browser, "Commit");
    doubleClick(2, note);
    ASSERT_TRUE(eventually([this] { return !browser->isCommitting(); }));
    enterInSheet("second");
    EXPECT_THAT(texts(), HasSubstr("1 pending change"));
    commit();
    EXPECT_EQ(contentOf(database), "1 o'k 20 b, 2 fig 30 second, 2 nut 40 first");
}

TEST_F(BrowserTest, TellsWhatTheServerHasStoredOtherwise)
{
    const SQLTestDatabase database(DatabaseType::mysql,
                                   "CREATE TABLE prices (id INT PRIMARY KEY, amount INT, price DECIMAL(9, 2));"
                                   "INSERT INTO prices VALUES (1, 2, 3.00)");
    open(database, "prices");
    edit(0, 1, "5.5");
    edit(0, 2, "1.239");
    commit();
    EXPECT_THAT(texts(), HasSubstr("Row id = 1: \"amount\" holds 6 in place of 5.5"));
    EXPECT_THAT(texts(), HasSubstr("Row id = 1: \"price\" holds 1.24 in place of 1.239"));
    savePictures(&*browser, "table-browser-stored-otherwise");
}

TEST_F(BrowserTest, OpensWhatSuitsTheCell)
{
    const SQLTestDatabase database(DatabaseType::postgresql, R"(
        CREATE TYPE mood AS ENUM ('glad', 'sad');
        CREATE TABLE people (id int PRIMARY KEY, mood mood, moods mood[], active boolean, profile jsonb);
        INSERT INTO people VALUES (1, 'glad', '{glad}', true, '{"age": 1}'))");
    open(database, "people");

    doubleClick(0, 1);
    waitForSheet()->findChild<QComboBox *>()->setCurrentText("sad");
    clickButton(waitForSheet(), "Save");
    edit(0, 2, "{sad,glad}");
    doubleClick(0, 3);
    clickButton(waitForSheet(), "false");
    clickButton(waitForSheet(), "Save");
    ASSERT_TRUE(chooseFromMenu(0, 4, "Edit \"profile\""));
    enterInSheet(R"({"age": 2})");

    doubleClick(0, 4);
    EXPECT_FALSE(frontSheet());
    const auto *inspected = browser->findChild<QPlainTextEdit *>();
    ASSERT_TRUE(inspected);
    EXPECT_TRUE(eventually([inspected] { return inspected->toPlainText().contains('2'); }));
    inspected->window()->close();

    commit();
    EXPECT_EQ(contentOf(database, "people"), R"(1 sad {sad,glad} false {"age": 2})");
}

TEST_F(BrowserTest, ShowsAGeometryOnTheMap)
{
    const SQLTestDatabase database(DatabaseType::postgresql, R"(
        CREATE EXTENSION postgis;
        CREATE TABLE places (id int PRIMARY KEY, spot geometry);
        INSERT INTO places VALUES (1, 'SRID=4326;POINT(13.4 52.5)'))");
    open(database, "places");
    doubleClick(0, 1);
    ASSERT_TRUE(QApplication::activePopupWidget());
    EXPECT_TRUE(QApplication::activePopupWidget()->findChild<PostGISPopoverContent *>());
    QApplication::activePopupWidget()->close();
}

TEST_F(BrowserTest, ALoadThatFailsSparesTheUsersTransaction)
{
    const SQLTestDatabase database(DatabaseType::postgresql, stock);
    wait(database.engine->execute("BEGIN; DELETE FROM stock"));
    browser.emplace(TableInfo { "missing", "public" }, database.connection, database.engine);
    showAndActivate(&*browser);
    ASSERT_TRUE(eventually([this] { return offers("Retry"); }));
    wait(database.engine->execute("COMMIT"));
    EXPECT_EQ(contentOf(database), "");
}
