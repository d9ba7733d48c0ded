#include "AppTest.h"
#include "sidebar/SidebarContainerViewController.h"
#include "tabcontent/frame/TabViewController.h"
#include "tablemode/structure/TableViewTab.h"
#include "ui/Commands.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastView.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>

namespace {

class Keyboard : public AppTest {
protected:
    void SetUp() override
    {
        saveOrchard("North");
        start();
        connectTo("North");
        run("SELECT * FROM fruit");
    }

    /// The controls that get the keyboard until it has gone round.
    static QWidgetList round(const QString &keys)
    {
        QWidgetList stops;
        for (; !stops.contains(QApplication::focusWidget()); press(keys))
            stops << QApplication::focusWidget();
        return stops;
    }
};

}

TEST_F(Keyboard, LeavesTheEditorForSidebarAndResults)
{
    const QImage unfocused = tree->grab().toImage();
    press("Shift+Backtab");
    EXPECT_TRUE(tree->hasFocus());
    EXPECT_TRUE(tree->grab().toImage() != unfocused) << "it shows where the keyboard is";
    press("Tab");
    EXPECT_TRUE(editor()->hasFocus());
    press("Ctrl+Tab");
    EXPECT_TRUE(grid()->hasFocus());
    EXPECT_EQ(editor()->toPlainText(), "SELECT * FROM fruit");

    EXPECT_THAT(round("Shift+Backtab"), testing::IsSupersetOf(QWidgetList { editor(), tree }));
    press("Ctrl+B");
    const QWidget *sidebar = window->findChild<SidebarContainerViewController *>();
    ASSERT_TRUE(eventually([sidebar] { return sidebar->visibleRegion().isEmpty(); }));
    EXPECT_THAT(round("Shift+Backtab"), testing::Not(testing::Contains(tree)));
}

TEST_F(Keyboard, ShiftF10OpensTheMenuOfWhateverHasTheKeyboard)
{
    for (QWidget *view : QWidgetList { editor(), grid(), tree }) {
        view->setFocus();
        press("Shift+F10");
        ASSERT_TRUE(eventually([] { return qobject_cast<QMenu *>(QApplication::activePopupWidget()); }))
            << view->accessibleName();
        press("Escape");
    }
}

TEST_F(Keyboard, SearchesTheRowsThatAClickInTheSidebarHasShown)
{
    click("fruit");
    tree->setFocus();
    EXPECT_EQ(cell(2, 1), "plum");
    press("Ctrl+F");
    type("plum");
    EXPECT_TRUE(shows("1 of 1"));
    grid()->setFocus();
    press("Ctrl+F");
    type("fig");
    EXPECT_EQ(qobject_cast<QLineEdit *>(QApplication::focusWidget())->text(), "fig");
    press("Ctrl+F");
    EXPECT_TRUE(grid()->hasFocus());

    choose(openMenu("fruit"), "Edit Data");
    EXPECT_EQ(cell(2, 1), "plum");
    press("Ctrl+F");
    type("lime");
    EXPECT_TRUE(shows("1 of 1"));
}

TEST_F(Keyboard, AsksBeforeAPasteThatWouldHoldUpTheWindow)
{
    QApplication::clipboard()->setText(QString(21'000'000, 'x'));
    const auto refuse = [this] {
        QWidget *field = QApplication::focusWidget();
        const QVariant text = field->property("plainText");
        press("Ctrl+V");
        EXPECT_TRUE(shows("Paste 21 million characters?")) << field->accessibleName();
        answer("Cancel");
        EXPECT_EQ(field->property("plainText"), text);
    };
    refuse();
    press("Ctrl+Shift+A");
    refuse();
    ASSERT_TRUE(dispatchCommand(Command::switchToNotebook));
    ASSERT_TRUE(eventually([] { return QApplication::focusWidget()->accessibleName() == "Cell 1"; }));
    press("Ctrl+Shift+M");
    refuse();
    QApplication::clipboard()->clear();
}

TEST_F(Keyboard, PastesNothingFromAnEmptyClipboard)
{
    const auto pasteInEachWay = [](const QString &field) {
        QWidget *focus = QApplication::focusWidget();
        ASSERT_EQ(focus->accessibleName(), field);
        type("typed");
        for (const auto mode : { QClipboard::Clipboard, QClipboard::Selection })
            QApplication::clipboard()->setMimeData(new QMimeData, mode);
        press("Ctrl+V");
        press("Shift+Ins");
        ASSERT_TRUE(dispatchCommand(Command::paste));
        QTest::mouseClick(qobject_cast<QAbstractScrollArea *>(focus)->viewport(), Qt::MiddleButton);
        EXPECT_EQ(focus->property("plainText"), "typed");
    };
    press("Ctrl+Shift+A");
    pasteInEachWay("AI query input");
    ASSERT_TRUE(dispatchCommand(Command::switchToNotebook));
    ASSERT_TRUE(eventually([] { return QApplication::focusWidget()->accessibleName() == "Cell 1"; }));
    press("Ctrl+Shift+M");
    press("Ctrl+A");
    pasteInEachWay("Cell 2");
}

TEST_F(Keyboard, GoesIntoTheHistoryAndBackWithAQuery)
{
    write("");
    press("Del");
    press("Ctrl+H");
    type("fruit");
    EXPECT_EQ(window->findChild<QLineEdit *>("historySearch")->text(), "fruit");
    ASSERT_TRUE(
        eventually([this] { return window->findChild<QTableView *>("historyTable")->model()->rowCount() > 0; }));
    press("Down");
    press("Return");
    EXPECT_TRUE(editor()->hasFocus());
    EXPECT_EQ(editor()->toPlainText(), "SELECT * FROM fruit");
}

TEST_F(Keyboard, ReturnAppliesAFilterAndPressesNoButton)
{
    doubleClick("fruit");
    ASSERT_TRUE(eventually([this] { return grid()->model()->rowCount() == 3; }));
    clickButton(window, "Filter");
    clickButton(window, "Add filter");
    type("2");
    press("Return");
    EXPECT_TRUE(eventually([this] { return grid()->model()->rowCount() == 1; }));
    press("Return"); // once more than needed
    EXPECT_FALSE(findButton(window, "Apply filter"));
    EXPECT_TRUE(grid()->hasFocus());
}

TEST_F(Keyboard, ReturnsToTheRowsFromTheStructureOfATable)
{
    const auto picker = [this] {
        const auto pickers = visibleTab()->findChildren<SegmentedPicker *>();
        return pickers.value(std::ranges::find_if(pickers, &QWidget::isVisible) - pickers.begin());
    };
    for (const bool isForEditing : { false, true }) {
        isForEditing ? choose(openMenu("fruit"), "Edit Data") : doubleClick("fruit");
        ASSERT_TRUE(eventually([&] { return picker() != nullptr; }));
        for (const TableViewTab structure : { TableViewTab::structure, TableViewTab::ddl }) {
            grid()->setFocus();
            emit picker() -> picked(int(structure));
            emit picker() -> picked(int(TableViewTab::data));
            EXPECT_TRUE(eventually([this] { return grid()->hasFocus(); })) << isForEditing << int(structure);
        }
    }
}

TEST_F(Keyboard, NoticesOfRunningAndCopyingStackBelowTheQuery)
{
    run("SELECT 1");
    press("Ctrl+Shift+C");
    QList<ToastView *> toasts;
    ASSERT_TRUE(eventually([&] {
        toasts = window->findChildren<ToastView *>();
        return !toasts.isEmpty() && toasts.last()->accessibleName().startsWith("Copied");
    }));
    for (const ToastView *toast : std::as_const(toasts)) {
        EXPECT_EQ(toast->parent(), toasts.first()->parent());
        EXPECT_GT(toast->mapToGlobal(toast->rect().center()).y(),
                  editor()->mapToGlobal(editor()->rect().bottomLeft()).y());
    }
}

TEST_F(Keyboard, CopiesWhatIsSelectedOfAnError)
{
    run("SELECT colour FROM fruit");
    auto labels = window->findChildren<QLabel *>();
    labels.removeIf([](const QLabel *label) { return !label->isVisible() || !label->text().contains("no such"); });
    ASSERT_EQ(labels.size(), 1);
    QTest::mouseClick(labels[0], Qt::LeftButton);
    labels[0]->setSelection(int(labels[0]->text().indexOf("colour")), 6);
    press("Ctrl+C");
    EXPECT_EQ(QApplication::clipboard()->text(), "colour");
}
