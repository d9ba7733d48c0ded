/*
 * Checks what the grid puts on the clipboard and into files, driving the context menu and the
 * export panel as a user would. A test opens the panel, may change the grid or the name behind it,
 * confirms, and then waits for the file, since the writing goes on in the background. The
 * clipboard is shared by the whole process, so a test sets or awaits its content before relying on
 * it.
 */
#include "engines/mongo/documents/MongoResults.h"
#include "grid/GridTest.h"
#include "platform/files/Files.h"
#include "ui/controls/SegmentedPicker.h"

#include <QClipboard>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>

// Adds the way through the export panel to the grid's fixture. Files go to a folder of the test's
// own, which openPanel sets anew on each panel.
class GridExportTest : public GridTest {
protected:
    QFileDialog *openPanel()
    {
        // The menu is opened on the first cell, so at least one row must be on show.
        chooseMenuItem(openMenu(0, 0), "Export Results...");
        auto *panel = qobject_cast<QFileDialog *>(waitForSheet());
        panel->setDirectory(folder);
        return panel;
    }

    static void confirm(QDialog *panel) { clickButton(panel, "&Save"); }

    QString writtenFile(const QString &name)
    {
        // An EXPECT, since an ASSERT cannot leave a function that returns a value; a file that
        // never comes reads as empty. Only its existence is awaited, so a file that was there
        // before is read at once.
        EXPECT_TRUE(eventually([&] { return QFile::exists(folder + '/' + name); })) << name;
        return readFile(folder + '/' + name).value_or("");
    }

    QString folder = TestRun::makeFolder();
};

TEST_F(GridExportTest, CopiesAndWritesEveryFormat)
{
    const std::pair<ExportFormat, QString> cases[] {
        { ExportFormat::csv, "id,name,mood\r\n1,Noor,glad\r\n2,emil,NULL" },
        { ExportFormat::json, "\"name\" : \"Noor\"" },
        { ExportFormat::sql, "INSERT INTO \"exported_data\"" },
        { ExportFormat::tsv, "1\tNoor\tglad" },
    };
    QClipboard *clipboard = QGuiApplication::clipboard();
    for (const auto &[format, part] : cases) {
        chooseMenuItem(openMenu(0, 0), "Copy as " + rawValue(format));
        EXPECT_TRUE(eventually([&] { return clipboard->text().contains(part); })) << clipboard->text();

        QFileDialog *panel = openPanel();
        auto *name = panel->findChild<QLineEdit *>("fileNameEdit");
        // Only the stem is replaced: "export.csv" becomes "Sales v1.2.csv". The dot within the new
        // stem must survive the change of format below, as in "Sales v1.2.json".
        name->setText("Sales v1.2" + name->text().mid(QString("export").size()));
        // The number of key presses is the format's enum value, so the picker's segments must
        // stand in the order of the enum and start at its first.
        for (int step = 0; step < int(format); ++step)
            QTest::keyClick(panel->findChild<SegmentedPicker *>(), Qt::Key_Right);
        if (format == ExportFormat::sql)
            savePictures(panel, "grid-export-panel");
        confirm(panel);
        // The clipboard still holds the copy made above, so the file must equal it in full, not
        // just contain the part.
        EXPECT_EQ(writtenFile("Sales v1.2." + fileExtension(format)), clipboard->text());
    }
}

TEST_F(GridExportTest, WritesWhatWasShownWhenThePanelOpenedWithoutEdits)
{
    startEditing().setValue(0, 1, V::text("edited"));
    clickHeader(1);
    // By name this is Aiko, emil, Mina, Noor. The order goes by the loaded values: "edited" would
    // have put id 1 second.
    ASSERT_TRUE(comesToShow(0, "3,2,4,1"));
    QFileDialog *panel = openPanel();
    // Empties the grid while the panel is open, so the rows can only come from what the panel
    // kept.
    grid.clear();
    confirm(panel);
    EXPECT_EQ(writtenFile("export.csv").trimmed(),
              "id,name,mood\r\n3,Aiko,sad\r\n2,emil,NULL\r\n4,Mina,glad\r\n1,Noor,glad");
}

TEST_F(GridExportTest, WritesTheRowsThatHaveArrivedBehindThePanelOnlyWhereTheyAreOfTheSameTable)
{
    for (const bool isOfOneTable : { false, true }) {
        // The query text changes in both rounds. A host that takes over sorting is what makes the
        // new result count as more of the same table. The callback stays set, so this round has to
        // come last.
        if (isOfOneTable)
            grid.onSortChanged = [](const QList<ColumnSort> &) { };
        grid.showResult(people(), "SELECT * FROM people");
        // Forgets the total of 9 that the round before has left.
        grid.setTotalRows({});
        QFileDialog *panel = openPanel();
        const auto says = [panel](const QString &count) {
            return std::ranges::any_of(panel->findChildren<QLabel *>(),
                                       [&](const QLabel *label) { return label->text() == count; });
        };
        EXPECT_TRUE(says("4 rows"));
        grid.showResult(QueryResult::fromValues({ { "id" } }, { { V::integer(7) } }), "SELECT id FROM others");
        grid.setTotalRows(9);
        EXPECT_TRUE(says(isOfOneTable ? "1 of 9 rows" : "4 rows"));
        confirm(panel);
        // The first two lines, header and first row, are enough to tell the two results apart.
        EXPECT_EQ(writtenFile("export.csv").section("\r\n", 0, 1),
                  isOfOneTable ? "id\r\n7" : "id,name,mood\r\n1,Noor,glad");
        // Otherwise the next round would be asked whether to replace the file.
        QFile::remove(folder + "/export.csv");
    }
}

TEST_F(GridExportTest, ProposesTheHomeFolderAndThenThatOfTheLastExport)
{
    const auto proposal = [this] {
        grid.showExportPanel();
        auto *panel = qobject_cast<QFileDialog *>(waitForSheet());
        const QString path = panel->selectedFiles().value(0);
        // Closed without saving, so that asking for the proposal does not itself count as an
        // export.
        panel->close();
        return path;
    };
    EXPECT_EQ(proposal(), QDir::homePath() + "/export.csv");
    confirm(openPanel());
    // Called for its wait alone: the export should be done before the next proposal is read.
    writtenFile("export.csv");
    EXPECT_EQ(proposal(), folder + "/export.csv");
}

TEST_F(GridExportTest, GivesANameItsExtensionUnlessItEndsInIt)
{
    // The ".2" of a version is no extension, while ".CSV" is one whatever its case. Qt's file
    // dialog takes quotes in the name field as bounds between several names, so the last case
    // makes sure that they stay part of one.
    for (const auto &[typed, name] : { std::pair("Sales v1.2", "Sales v1.2.csv"), std::pair("Sales.CSV", "Sales.CSV"),
                                       std::pair("Sales \"North\" v2", "Sales \"North\" v2.csv") }) {
        QFileDialog *panel = openPanel();
        panel->findChild<QLineEdit *>("fileNameEdit")->setText(typed);
        confirm(panel);
        EXPECT_THAT(writtenFile(name).toStdString(), testing::StartsWith("id,name"));
    }
}

TEST_F(GridExportTest, ReplacesAFileOnlyAfterAYes)
{
    QFile file(folder + "/export.csv");
    // The file stays open, so without the flush its bytes could still be in the buffer when the
    // test reads it from disk.
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("precious") && file.flush());
    QFileDialog *panel = openPanel();
    confirm(panel);
    savePictures(panel, "grid-export-replace");
    clickButton(waitForSheet(), "Cancel");
    // Cancel leads back to the same panel with its choices, not out of the export.
    EXPECT_EQ(waitForSheet(), panel);
    EXPECT_EQ(writtenFile("export.csv"), "precious");

    confirm(panel);
    clickButton(waitForSheet(), "Replace");
    // The old file already exists, so writtenFile does not wait for the new content; the reading
    // itself is repeated.
    EXPECT_TRUE(eventually([this] { return writtenFile("export.csv").startsWith("id,name"); }));
}

TEST_F(GridExportTest, CopiesWholeWhatTheTableCutsShort)
{
    // 300 bytes make 400 characters of Base64, too many for a cell to show whole. The document is
    // spelled with the very spaces of the expected output, because the JSON copy is compared
    // literally.
    const QString bytes = QByteArray(300, 'x').toBase64();
    const QString document = R"({ "a" : { "$binary" : { "base64" : ")" + bytes + R"(", "subType" : "00" } } })";
    grid.showResult(makeQueryResult({ MongoBSONDocument::fromJSON(document, {}) }), {});
    chooseMenuItem(openMenu(0, 0), "Copy Value");
    EXPECT_TRUE(QGuiApplication::clipboard()->text().contains(bytes));
    grid.copyResults(ExportFormat::json);
    EXPECT_TRUE(eventually([&] { return QGuiApplication::clipboard()->text() == "[\n  " + document + "\n]"; }));

    grid.showResult(QueryResult::fromValues({ { "b" } }, { { V::data("\x01\xab") } }), {});
    chooseMenuItem(openMenu(0, 0), "Copy Value");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "\\x01ab");
}

TEST_F(GridExportTest, DoesNothingWithoutRows)
{
    QGuiApplication::clipboard()->setText("before");
    grid.showResult(QueryResult::fromValues({ { "id" } }, {}), {});
    grid.copyResults(ExportFormat::csv);
    grid.showExportPanel();
    // A check that nothing happens means little while work may be under way: first the pool runs
    // empty, then the answers it has posted are delivered.
    QThreadPool::globalInstance()->waitForDone();
    QCoreApplication::processEvents();
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "before");
    EXPECT_FALSE(grid.findChild<QFileDialog *>());
}

TEST_F(GridExportTest, TellsAFailureAndLeavesNoFileAfterAStop)
{
    QFileDialog *panel = openPanel();
    // The folder goes when the panel has accepted the name, so the panel sees a valid place and
    // only the writing fails. rmdir works here because the folder is still empty.
    QObject::connect(panel, &QFileDialog::filesSelected, [this] { QDir().rmdir(folder); });
    confirm(panel);
    QDialog *alert = waitForSheet();
    EXPECT_TRUE(visibleTexts(alert).contains("Export failed"));
    clickButton(alert, "OK");

    folder = TestRun::makeFolder();
    // An export of endless rows cannot finish before Stop is pressed.
    grid.showResult(endlessResult(), {});
    confirm(openPanel());
    clickButton(&grid, "Stop");
    // While the worker runs it could still write or remove something, so the folder is judged only
    // after it has ended.
    ASSERT_TRUE(QThreadPool::globalInstance()->waitForDone(60'000));
    EXPECT_TRUE(QDir(folder).isEmpty());
}
