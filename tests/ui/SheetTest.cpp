#include "ui/overlays/Sheet.h"

#include "support/Testing.h"
#include "support/Widgets.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QSignalSpy>
#include <QVBoxLayout>

namespace {

class Sheets : public testing::Test {
protected:
    Sheets()
    {
        auto *column = new QVBoxLayout(&window);
        column->setMenuBar(menuBar);
        column->addWidget(behind);
        column->addWidget(alsoBehind);
        menuBar->addMenu("&Query")->addAction("Run", Qt::CTRL | Qt::Key_Return, [this] { ++commandsRun; });
        showAndActivate(&window, 700, 500);
        behind->setFocus();
    }

    static Sheet *open(QWidget *owner, int fieldCount)
    {
        auto *sheet = new Sheet("Fields", owner);
        sheet->setFixedWidth(400);
        for (int count = 0; count < fieldCount; ++count)
            sheet->content()->addWidget(new QLineEdit);
        QObject::connect(sheet->addDefaultButton("OK"), &QPushButton::clicked, sheet, &QDialog::accept);
        sheet->open();
        return sheet;
    }

    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(window.windowHandle(), key, modifiers);
    }

    static bool isWhollyShown(const QWidget *widget) { return widget->visibleRegion() == widget->rect(); }

    QWidget window;
    QMenuBar *menuBar = new QMenuBar;
    QLineEdit *behind = new QLineEdit;
    QLineEdit *alsoBehind = new QLineEdit;
    int commandsRun = 0;
};

TEST_F(Sheets, StayInsideTheWindowAndScrollWhenTooTall)
{
    Sheet *sheet = open(behind, 2);
    const QScrollBar *bar = sheet->findChild<QScrollArea *>()->verticalScrollBar();
    EXPECT_EQ(sheet->window(), &window);
    EXPECT_EQ(bar->maximum(), 0);

    QLineEdit *last = nullptr;
    for (int count = 0; count < 15; ++count)
        sheet->content()->addWidget(last = new QLineEdit);
    ASSERT_TRUE(eventually([bar] { return bar->maximum() > 0; }));
    EXPECT_TRUE(window.rect().contains(sheet->geometry()));
    EXPECT_TRUE(isWhollyShown(findButton(sheet, "OK")));
    savePictures(&window, "sheet-scrolling");
    press(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_TRUE(last->hasFocus());
    EXPECT_TRUE(isWhollyShown(last));

    const int range = bar->maximum();
    sheet->footer()->addWidget(new QLabel("What was entered is wrong."));
    ASSERT_TRUE(eventually([&] { return bar->maximum() > range; }));
    EXPECT_TRUE(eventually([last] { return isWhollyShown(last); })) << "who reads the message goes on typing";

    window.resize(1000, 900);
    EXPECT_TRUE(eventually([bar] { return bar->maximum() == 0; }));
    EXPECT_EQ(sheet->geometry().center().x(), window.rect().center().x());
}

TEST_F(Sheets, KeepTheKeyboardWhileTheWindowRests)
{
    Sheet *sheet = open(&window, 2);
    int ownKeys = 0;
    new QShortcut(Qt::CTRL | Qt::Key_Return, sheet, [&ownKeys] { ++ownKeys; });
    auto *field = sheet->findChild<QLineEdit *>();
    EXPECT_TRUE(field->hasFocus());

    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, behind->pos() + QPoint(3, 3));
    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, { 15, menuBar->height() / 2 });
    alsoBehind->setFocus();
    press(Qt::Key_X);
    EXPECT_EQ(field->text(), "x");
    for (int count = 0; count < 6; ++count) {
        press(Qt::Key_Tab);
        EXPECT_TRUE(sheet->isAncestorOf(QApplication::focusWidget()));
    }
    press(Qt::Key_Q, Qt::AltModifier);
    EXPECT_FALSE(QApplication::activePopupWidget());
    press(Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(ownKeys, 1);
    EXPECT_EQ(commandsRun, 0);

    for (QWidget *control : sheet->findChildren<QWidget *>(Qt::FindDirectChildrenOnly))
        control->setEnabled(false);
    press(Qt::Key_Escape);
    EXPECT_FALSE(frontSheet());
    EXPECT_TRUE(alsoBehind->hasFocus());
    press(Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(commandsRun, 1);
}

TEST_F(Sheets, ReturnPressesTheButtonThatTabHasReachedAndAtFirstTheMainOne)
{
    for (const int fieldCount : { 0, 1 }) {
        for (const bool goesOn : { false, true }) {
            const QPointer<Sheet> sheet = open(&window, fieldCount);
            auto *other = sheet->addSideButton("Other");
            int others = 0;
            QObject::connect(other, &QPushButton::clicked, [&others] { ++others; });
            other->show();
            while (goesOn && !other->hasFocus())
                press(Qt::Key_Tab);
            press(Qt::Key_Return);
            EXPECT_EQ(others, int(goesOn));
            EXPECT_EQ(frontSheet(), goesOn ? sheet : nullptr);
            if (sheet)
                sheet->reject();
        }
    }
}

TEST_F(Sheets, TheSecondOfTwoReturnsPressesNoOtherButtonThanTheFirst)
{
    for (const bool isHidden : { false, true }) {
        auto *sheet = new Sheet("Work", &window);
        sheet->addRefusingButton();
        QPushButton *start = sheet->addDefaultButton("Start");
        QObject::connect(start, &QPushButton::clicked, [=] { isHidden ? start->hide() : start->setEnabled(false); });
        sheet->open();
        press(Qt::Key_Tab);
        press(Qt::Key_Tab);
        press(Qt::Key_Return);
        press(Qt::Key_Return);
        EXPECT_EQ(frontSheet(), sheet);
        press(Qt::Key_Tab);
        press(Qt::Key_Return);
        EXPECT_FALSE(frontSheet()) << "who goes to Cancel means it";
    }
}

TEST_F(Sheets, AKeyHeldTooLongPressesNothingBehindTheSheetThatItCloses)
{
    const QPointer<Sheet> sheet = open(behind, 0);
    const QSignalSpy returns(behind, &QLineEdit::returnPressed);
    QTest::simulateEvent(window.windowHandle(), true, Qt::Key_Return, {}, "\r", false);
    ASSERT_TRUE(eventually([&] { return !sheet || sheet->isHidden(); }));
    ASSERT_TRUE(eventually([this] { return behind->hasFocus(); }));
    for (int count = 0; count < 3; ++count)
        QTest::simulateEvent(window.windowHandle(), true, Qt::Key_Return, {}, "\r", true);
    EXPECT_EQ(returns.count(), 0);
    press(Qt::Key_Return);
    EXPECT_EQ(returns.count(), 1);
}

TEST_F(Sheets, ClosingTheWindowAnswersAQuestionLikeEscapeAndKeepsWhatWasTyped)
{
    const Sheet *form = open(&window, 1);
    auto *field = form->findChild<QLineEdit *>();
    press(Qt::Key_X);
    Sheet *question = Sheet::notice("trash", "Sure?", {}, &window);
    QSignalSpy answers(question, &QDialog::rejected);
    question->open();

    EXPECT_TRUE(window.close());
    EXPECT_EQ(answers.count(), 1);
    showAndActivate(&window, 700, 500);
    EXPECT_EQ(frontSheet(), form);
    press(Qt::Key_End); // newer versions of Qt select the text when the focus comes back
    press(Qt::Key_Y);
    EXPECT_EQ(field->text(), "xy");
}

TEST_F(Sheets, GiveTheKeyboardToTheFieldThatAsksForItOverAnotherSheet)
{
    Sheet *lower = open(&window, 1);
    auto *upper = new Sheet("Password", &window);
    auto *field = new QLineEdit;
    upper->content()->addWidget(field);
    field->setFocus();
    upper->open();
    press(Qt::Key_X);
    EXPECT_EQ(field->text(), "x");
    upper->reject();
    lower->reject();
    EXPECT_TRUE(behind->hasFocus());
}

TEST_F(Sheets, HandTheKeyboardBackInWhateverOrderTheyGo)
{
    Sheet *lower = open(&window, 1);
    open(lower, 0);
    press(Qt::Key_Return);
    EXPECT_EQ(frontSheet(), lower);
    EXPECT_TRUE(lower->findChild<QLineEdit *>()->hasFocus());

    Sheet *upper = open(alsoBehind, 1);
    lower->reject();
    EXPECT_TRUE(upper->findChild<QLineEdit *>()->hasFocus());
    delete alsoBehind;
    EXPECT_FALSE(frontSheet());
    EXPECT_TRUE(behind->hasFocus());
}

TEST_F(Sheets, TheSecondClickOfTheDoubleClickThatOpenedOneIsNoAnswer)
{
    auto *sheet = new Sheet("Question", &window);
    QPushButton *button = sheet->addButton("Discard");
    QObject::connect(button, &QPushButton::clicked, sheet, &QDialog::accept);
    sheet->open();
    const QPointF place = button->rect().center();
    QMouseEvent second(QEvent::MouseButtonDblClick, place, button->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton,
                       {});
    QApplication::sendEvent(button, &second);
    QTest::mouseRelease(button, Qt::LeftButton);
    EXPECT_TRUE(sheet->isVisible());
    QTest::mouseClick(button, Qt::LeftButton);
    EXPECT_EQ(frontSheet(), nullptr);
}

}
