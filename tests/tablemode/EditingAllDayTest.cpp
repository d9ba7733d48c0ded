// Hundreds of edits in a table that another program writes to, with a wrong click now and then: in the end exactly the
// intended changes are there.

#include "TableModeTest.h"
#include "grid/DataGridViewController.h"
#include "model/editing/SQLMutationBuilder.h"
#include "platform/text/CountText.h"
#include "tablemode/browser/TableBrowserView.h"

#include <QClipboard>
#include <QDialog>
#include <QGuiApplication>
#include <QMenu>
#include <thread>

namespace {

using V = DatabaseValue;

// One input and the value that the database must hold after it. An empty meant is NULL, which
// differs from an empty text.
struct Edit {
    QString column;
    QString typed;
    V meant;
};

// There are 23 to 29 edits, depending on engine and test, so each is made on at least three rows.
constexpr int rowCount = 100;

// Two tables start out equal. The tests edit items through the user interface and note the same
// changes as plain SQL for wanted, and in the end the two must match. Meanwhile a thread keeps
// writing to the visits column of items, which no edit touches.
class EditingAllDay : public TableModeTest {
protected:
    EditingAllDay()
    {
        const QMap<DatabaseType, QString> special {
            { DatabaseType::postgresql, "seen TIMESTAMP, doc JSONB, raw BYTEA, mood mood, tags INTEGER[]" },
            { DatabaseType::mysql, "seen DATETIME(3), doc JSON, raw VARBINARY(9), mood ENUM('glad', 'sad')" },
            { DatabaseType::sqlite, "seen DATETIME, doc JSON, raw BLOB" },
        };
        // Both forms stand for the same two bytes, as PostgreSQL takes a plain string for BYTEA
        // where the others need a hex literal.
        const QString bytes = GetParam() == DatabaseType::postgresql ? "'ab'" : "x'6162'";
        // SQLite has no entry here or in specialNames, so the lookup gives an empty string and
        // names and values stay equally long.
        const QMap<DatabaseType, QString> specialValues { { DatabaseType::postgresql, ", 'glad', '{7}'" },
                                                          { DatabaseType::mysql, ", 'glad'" } };
        // As web frameworks make it. Without that word, SQLite may give the number to another row.
        const QString key = GetParam() == DatabaseType::sqlite ? "PRIMARY KEY AUTOINCREMENT" : "PRIMARY KEY";
        const QString columns = "(id INTEGER " + key
            + ", n INTEGER, price DECIMAL(10, 2), ratio DOUBLE PRECISION, "
              "due DATE, clock TIME, flag BOOLEAN, word VARCHAR(200), note TEXT, "
            + special[GetParam()] + ", visits INTEGER DEFAULT 0);";
        QStringList rows;
        // The first arg fills in the id. The second takes two strings at once: the bytes with the
        // special values go to %2, and the flag to %3, though it stands earlier in the row. MySQL
        // keeps a BOOLEAN as a small number, so its flag can be 2.
        for (int id = 1; id <= rowCount; ++id)
            rows << QString("(%1, 5, 1.5, 2.5, '2000-01-01', '01:00:00', %3, 'word %1', 'note', "
                            "'2000-01-01 00:00:00', '[1]', %2)")
                        .arg(id)
                        .arg(bytes + specialValues[GetParam()], GetParam() == DatabaseType::mysql ? "2" : "TRUE");
        QString setUp = GetParam() == DatabaseType::postgresql ? "CREATE TYPE mood AS ENUM ('glad', 'sad');" : "";
        const QMap<DatabaseType, QString> specialNames { { DatabaseType::postgresql, ", mood, tags" },
                                                         { DatabaseType::mysql, ", mood" } };
        const QString names
            = "id, n, price, ratio, due, clock, flag, word, note, seen, doc, raw" + specialNames[GetParam()];
        // Every third row starts with NULL in most columns, so edits meet empty fields as well as
        // filled ones. The column visits is not named and starts at its default of 0.
        for (const QString table : { "items", "wanted" })
            setUp += "CREATE TABLE " + table + columns + "INSERT INTO " + table + " (" + names + ") VALUES "
                + rows.join(',') + ";UPDATE " + table
                + " SET n = NULL, price = NULL, ratio = NULL, due = NULL, clock = NULL, flag = NULL, note = NULL, seen "
                  "= NULL "
                  "WHERE id % 3 = 0;";
        database.emplace(GetParam(), setUp);
        // The thread starts only after the tables exist. It goes round the rows, beginning with id
        // 2, and adds one to a single row for each step of the counter, so the sum of the column
        // must equal the counter.
        otherProgram = std::jthread([this](const std::stop_token &stop) {
            while (!stop.stop_requested()) {
                const int id = ++visits % rowCount + 1;
                database->query(QString("UPDATE items SET visits = visits + 1 WHERE id = %1").arg(id));
            }
        });
    }

    QList<Edit> edits() const
    {
        const QString longText = QString("Zeile ü\r\n").repeated(500);
        // A line break at the end, as copied cells often have, is dropped, while blanks and inner
        // line breaks stay. Nothing typed means NULL for numbers and dates but an empty text for
        // word, and the word NULL means no value. The digits 04711 keep their zero in a text
        // column.
        QList<Edit> all {
            { "n", "42", V::integer(42) },
            { "n", "-7\r\n", V::integer(-7) },
            { "n", "", {} },
            { "price", "19.90", V::decimal("19.90") },
            { "price", "NULL", {} },
            { "ratio", "0.1", V::double_(0.1) },
            { "ratio", "", {} },
            { "due", "2024-02-29", V::text("2024-02-29") },
            { "due", "", {} },
            { "clock", "12:30:01", V::text("12:30:01") },
            { "flag", "true", V::boolean(true) },
            { "flag", "false", V::boolean(false) },
            { "word", "O'Brien \\ 100%", V::text("O'Brien \\ 100%") },
            { "word", "ünï 🐘 漢字", V::text("ünï 🐘 漢字") },
            { "word", "", V::text("") },
            { "word", "NULL", {} },
            { "word", "04711\r\n", V::text("04711") },
            { "word", "  blanks ", V::text("  blanks ") },
            { "note", longText, V::text(longText.chopped(2)) },
            { "note", "one\ntwo", V::text("one\ntwo") },
            { "seen", "2024-05-01 12:30:00", V::text("2024-05-01 12:30:00") },
            { "seen", "", {} },
            { "doc", R"({"a": [1, "ü"]})", V::text(R"({"a": [1, "ü"]})") },
        };
        if (GetParam() != DatabaseType::sqlite)
            all += { { "mood", "sad", V::text("sad") }, { "mood", "NULL", {} } };
        if (GetParam() == DatabaseType::postgresql)
            all += { { "tags", "{1,NULL}", V::text("{1,NULL}") }, { "tags", "", {} } };
        return all;
    }

    // The statement is only noted here and runs at the end. As each id is edited once, the order
    // does not matter.
    void want(const Edit &edit, int id)
    {
        wanted += "UPDATE wanted SET " + edit.column + " = " + SQLMutationBuilder(GetParam()).literal(edit.meant)
            + QString(" WHERE id = %1;").arg(id);
    }

    static void enter(QLineEdit *field, const QString &text)
    {
        // Pasting replaces the selection, so the old text must be selected first. It also brings
        // in line breaks and emoji in one piece, which single key presses would not.
        field->setFocus();
        field->selectAll();
        QGuiApplication::clipboard()->setText(text);
        // Pasting an empty text would leave the old value in place.
        if (text.isEmpty())
            QTest::keyClick(field, Qt::Key_Delete);
        else
            QTest::keyClick(field, Qt::Key_V, Qt::ControlModifier);
    }

    void clickRow(int row)
    {
        // A click needs a row that lies within the visible part of the table.
        grid.table()->scrollTo(grid.table()->model()->index(row, 0));
        grid.click(row, 0);
    }

    void expectExactlyWhatWasWanted()
    {
        // The thread must have ended before the sum is read, or the counter and the column could
        // move apart in between. Joining also lets a running update finish.
        otherProgram.request_stop();
        otherProgram.join();
        database->query(wanted);
        // With a plain = two NULLs do not count as equal, and rows that are rightly NULL would be
        // missing from the number.
        const QMap<DatabaseType, QString> equal { { DatabaseType::postgresql, "IS NOT DISTINCT FROM" },
                                                  { DatabaseType::mysql, "<=>" },
                                                  { DatabaseType::sqlite, "IS" } };
        for (const ColumnDefinition &column : describe("wanted").columns) {
            if (column.name == "visits")
                continue;
            // All 100 rows must agree in this column, so a change that is missing and one in the
            // wrong row both show.
            const QString sql = "SELECT COUNT(*) FROM items JOIN wanted ON items.id = wanted.id WHERE items.%1 %2 "
                                "wanted.%1";
            EXPECT_EQ(database->query(sql.arg(column.name, equal[GetParam()])), QString::number(rowCount))
                << column.name;
        }
        // An edit that wrote back the whole row would undo what the other program had added since
        // it was read, and the sum would fall short.
        EXPECT_EQ(database->query("SELECT SUM(visits) FROM items"), QString::number(visits));
        EXPECT_GT(visits, 0);
    }

    QString wanted;
    std::atomic_int visits = 0;
    // Declared last and so destroyed first: when an assertion ends a test early, the thread is
    // stopped and joined while visits still exists.
    std::jthread otherProgram;
};
INSTANTIATE_FOR_SQL_ENGINES(EditingAllDay);

TEST_P(EditingAllDay, InTheRowPanel)
{
    load("items");
    const QList<Edit> all = edits();
    int leftUnsaved = 0;
    for (int id = 1; id <= rowCount; ++id) {
        const Edit &edit = all[id % all.size()];
        clickRow(id - 1);
        // The click may take a moment to reach the panel. Typing before it shows this id would
        // change the row before.
        ASSERT_TRUE(eventually([&] { return control("id") && control("id")->text() == QString::number(id); }));
        enter(control(edit.column), edit.typed);
        want(edit, id);
        // Every tenth edit is left without Return, so the test moves on while the row is unsaved.
        if (id % 10 != 0)
            QTest::keyClick(control(edit.column), Qt::Key_Return);
        else if (findButton(&view, "Save")) // else the row holds it already
            ++leftUnsaved;
    }
    settle();
    // With three rows left, this saves the one on show, presses the button that tells of 2, saves,
    // presses the one that tells of 1 and saves the last.
    for (press("Save"); --leftUnsaved > 0; press("Save"))
        press(counted(leftUnsaved, "unsaved row"));
    expectExactlyWhatWasWanted();
}

TEST_P(EditingAllDay, InEditData)
{
    TableBrowserView browser(describe("items"), database->connection, database->engine);
    showAndActivate(&browser);
    const auto *rows = browser.findChild<DataGridViewController *>();
    ASSERT_TRUE(eventually([rows] { return rows->isVisible(); }));
    const ShownGrid browsed(&browser);
    // The extra edits tell the word NULL from no value at all and empty a binary column.
    const QList<Edit> all = edits() + QList<Edit> { { "word", "NULL", V::text("NULL") }, { "raw", "NULL", {} } };
    for (int id = 1; id <= rowCount; ++id) {
        const Edit &edit = all[id % all.size()];
        const auto openEditor = [&](int row) {
            QTableView *table = browsed.table();
            // The place is looked up by name because the engines have different columns.
            const int column = *rows->queryResult()->columnIndex(edit.column);
            table->scrollTo(table->model()->index(row, column));
            const QPoint place = table->visualRect(table->model()->index(row, column)).center();
            chooseMenuItem(openContextMenu(table->viewport(), place), "Edit \"" + edit.column + '"');
            return waitForSheet();
        };
        if (id % 10 == 0) {
            // The wrong click: row id - 2 belongs to the id before. Its text is changed and then
            // cancelled, which must leave no trace, even of that row's own waiting edit.
            QDialog *wrong = openEditor(id - 2);
            if (auto *field = wrong->findChild<QLineEdit *>())
                enter(field, edit.typed);
            clickButton(wrong, "Cancel");
        }
        QDialog *sheet = openEditor(id - 1);
        auto *labels = sheet->findChild<QComboBox *>();
        auto *field = sheet->findChild<QLineEdit *>();
        // A field that is NULL starts with this button pressed, so it is released before a value
        // goes in.
        if (QAbstractButton *isNull = findButton(sheet, "NULL"); isNull->isChecked())
            isNull->click();
        // A value is picked from a list if there is one and pasted if the field takes text.
        // Otherwise the button with the typed word is pressed, which is how NULL is set beside a
        // list or a read-only field.
        if (labels && !edit.meant.isNull())
            labels->setCurrentText(edit.typed);
        else if (field && !labels && !field->isReadOnly())
            enter(field, edit.typed);
        else
            clickButton(sheet, edit.typed);
        if (edit.meant == V::text("NULL"))
            clickButton(sheet, "NULL"); // the word is meant
        clickButton(sheet, "Save");
        want(edit, id);
        // Changes gather over 25 rows before they are committed together. Row 100 ends the fourth
        // round, so nothing is left waiting when the tables are compared.
        if (id % 25 == 0) {
            if (browser.hasUncommittedChanges())
                clickButton(&browser, "Commit");
            ASSERT_TRUE(eventually([&] { return !browser.isCommitting(); }));
            ASSERT_FALSE(browser.hasUncommittedChanges()) << visibleTexts(&browser).join('\n');
        }
    }
    expectExactlyWhatWasWanted();
}

}
