#include "EditorTesting.h"
#include "editor/snippets/SnippetEditorView.h"
#include "editor/snippets/SnippetPickerView.h"
#include "support/Widgets.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalSpy>

namespace {

class SnippetPicker : public testing::Test {
protected:
    void SetUp() override
    {
        storeOnly({
            { .name = "Locks", .keyword = "lk", .sql = "SELECT *\nFROM pg_locks", .folder = "Admin" },
            { .name = "Users", .keyword = "selu", .sql = "SELECT * FROM users" },
            { .name = "Count",
              .sql = "SELECT count(*) FROM ${table} WHERE user_id = 1 AND state <> 'archived' ORDER BY 1" },
        });
        QObject::connect(picker, &SnippetPickerView::selected,
                         [this](const Snippet &snippet) { chosen << snippet.name; });
        window.resize(720, 600);
        picker->move(92, 60);
        window.show();
        ASSERT_TRUE(shows({ "Count", "Users", "Locks" }));
    }

    bool shows(const QStringList &names)
    {
        return eventually([&] { return textsIn(list) == names; });
    }

    void chooseFromRowMenu(int item)
    {
        QContextMenuEvent menuKey(QContextMenuEvent::Keyboard, {});
        QCoreApplication::sendEvent(search, &menuKey);
        QWidget *menu = QApplication::activePopupWidget();
        ASSERT_TRUE(menu);
        for (int step = 0; step <= item; ++step)
            QTest::keyClick(menu, Qt::Key_Down);
        QTest::keyClick(menu, Qt::Key_Return);
    }

    QLineEdit *field(const char *name) { return window.findChild<QLineEdit *>(name); }

    QWidget window;
    SnippetPickerView *picker = new SnippetPickerView(&window);
    QLineEdit *search = field("snippetSearch");
    QListView *list = picker->findChild<QListView *>("snippetList");
    QStringList chosen;
};

}

TEST_F(SnippetPicker, SearchesAndChoosesByKeysAndMouse)
{
    savePictures(&window, "snippet-picker");
    for (const Qt::Key key : { Qt::Key_Up, Qt::Key_Return, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return })
        QTest::keyClick(search, key);
    QTest::keyClicks(search, "USER");
    ASSERT_TRUE(shows({ "Count", "Users" }));
    QTest::keyClick(search, Qt::Key_Return);
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualRect(list->model()->index(1, 0)).center());
    QTest::keyClicks(search, "zz");
    ASSERT_TRUE(shows({}));
    EXPECT_TRUE(visibleTexts(picker).contains("No matching snippets"));
    QTest::keyClick(search, Qt::Key_Return);
    EXPECT_THAT(chosen, testing::ElementsAre("Count", "Locks", "Count", "Users"));

    const QSignalSpy dismissals(picker, &SnippetPickerView::dismissed);
    QTest::keyClick(search, Qt::Key_Escape);
    EXPECT_EQ(dismissals.size(), 1);
}

TEST_F(SnippetPicker, ARefusedSnippetKeepsWhatWasTyped)
{
    QTest::keyClick(search, Qt::Key_N, Qt::ControlModifier);
    const QPointer sheet = window.findChild<SnippetEditorView *>();
    ASSERT_TRUE(sheet);
    auto *body = sheet->findChild<QPlainTextEdit *>("snippetSQL");
    const auto isRefusedWith = [&](const QString &reason) {
        QTest::keyClick(field("snippetName"), Qt::Key_Return);
        return eventually([&] { return sheet->findChild<QLabel *>("snippetRefusal")->text() == reason; });
    };
    QTest::keyClicks(field("snippetName"), "Answer ");
    EXPECT_FALSE(sheet->findChild<QPushButton *>("saveSnippet")->isEnabled());
    QTest::keyClicks(body, "select 42");
    EXPECT_TRUE(isRefusedWith("Only one snippet can be without a keyword."));
    QTest::keyClicks(field("snippetKeyword"), "lk");
    EXPECT_TRUE(isRefusedWith("Another snippet already uses this keyword."));
    savePictures(&window, "snippet-editor");

    QTest::keyClicks(field("snippetKeyword"), "2");
    QTest::keyClick(field("snippetKeyword"), Qt::Key_Return);
    ASSERT_TRUE(shows({ "Answer ", "Count", "Users", "Locks" }));
    EXPECT_TRUE(eventually([&] { return !sheet; }));
    EXPECT_EQ(wait(SnippetStore::shared().search("lk2")).at(0).sql, "select 42");
}

TEST_F(SnippetPicker, EditsAndDeletesTheChosenRow)
{
    QTest::keyClick(search, Qt::Key_Down);
    QTest::keyClick(search, Qt::Key_Down);
    chooseFromRowMenu(0);
    QTest::keyClick(field("snippetName"), Qt::Key_End);
    QTest::keyClicks(field("snippetName"), " held");
    QTest::keyClick(field("snippetName"), Qt::Key_Return);
    ASSERT_TRUE(shows({ "Count", "Users", "Locks held" }));

    chooseFromRowMenu(1);
    ASSERT_TRUE(shows({ "Count", "Users" }));
    EXPECT_EQ(list->currentIndex().row(), 1);
}
