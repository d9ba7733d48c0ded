#include "ui/overlays/QuestionBar.h"

#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/Commands.h"
#include "ui/accessibility/AccessibleContent.h"
#include "ui/controls/SecondClick.h"
#include "ui/feedback/ToastView.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/Questions.h"
#include "ui/overlays/Sheet.h"

#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

/// Like a terminal, it takes every key.
class KeyCatcher final : public QWidget {
public:
    KeyCatcher()
    {
        describeForReaders(this, { .role = QAccessible::Terminal });
        setFocusPolicy(Qt::StrongFocus);
    }

    QString keys;

protected:
    bool event(QEvent *event) override
    {
        if (event->type() == QEvent::KeyPress)
            keys += QKeySequence(static_cast<QKeyEvent *>(event)->keyCombination()).toString();
        event->accept();
        return event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress || QWidget::event(event);
    }
};

class LateAlerts : public testing::Test {
protected:
    LateAlerts()
    {
        auto *place = new QWidget;
        place->setMinimumHeight(28);
        auto *column = new QVBoxLayout(&window);
        column->addWidget(place);
        column->addWidget(field);
        new QuestionBar(place);
        showAndActivate(&window, 700, 300);
        field->setFocus();
        // Return begins what takes its time.
        QObject::connect(field, &QLineEdit::returnPressed, &window,
                         [this] { launch(failLater(&window, end.future())); });
        end.start();
    }

    static QCoro::Task<> failLater(QWidget *window, QFuture<void> end)
    {
        co_await awaitFor(window, end);
        if (co_await awaitFor(window, confirmDestructive(window, "Try again?", {}, "Try", alwaysSo)))
            showAlert(window, "Connection Failed", "The server is down.");
    }

    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(window.windowHandle(), key, modifiers);
    }

    QWidget window;
    QLineEdit *field = new QLineEdit;
    QPromise<void> end;
};

}

TEST_F(LateAlerts, TakeTheKeyboardFromWhoeverWaitsForThem)
{
    press(Qt::Key_Return);
    end.finish();
    clickButton(waitForSheet(), "Try"); // an answer is no other work
    ASSERT_TRUE(eventually([] { return frontSheet() && visibleTexts(frontSheet()).contains("Connection Failed"); }));
    EXPECT_FALSE(waitingQuestion());
    press(Qt::Key_Return);
    EXPECT_FALSE(frontSheet());
    EXPECT_TRUE(field->hasFocus());
}

TEST_F(LateAlerts, AreAwaitedByWhoeverHasBegunThemWithADoubleClick)
{
    auto *button = new QPushButton("Connect");
    ignoreSecondClick(button);
    QObject::connect(button, &QPushButton::pressed, field, &QLineEdit::returnPressed);
    window.layout()->addWidget(button);
    ASSERT_TRUE(eventually([button] { return button->isVisible(); }));
    QTest::mouseDClick(window.windowHandle(), Qt::LeftButton, {}, button->geometry().center());
    end.finish();
    ASSERT_TRUE(eventually([] { return frontSheet() || waitingQuestion(); }));
    EXPECT_FALSE(waitingQuestion());
}

TEST_F(LateAlerts, GiveWayToWhoeverBeginsToTypeJustThen)
{
    press(Qt::Key_Return);
    end.finish();
    ASSERT_TRUE(eventually([] { return frontSheet(); }));
    for (const Qt::Key key : { Qt::Key_A, Qt::Key_Space, Qt::Key_B })
        press(key);
    EXPECT_EQ(field->text(), "a b");
    EXPECT_FALSE(frontSheet());
    clickButton(waitForSheet(), "Cancel");
    EXPECT_TRUE(field->hasFocus());
}

TEST_F(LateAlerts, AreAnsweredAtOnceWhereTheUsersOwnKeyHasOpenedThem)
{
    QFuture<bool> answer;
    QObject::connect(field, &QLineEdit::textChanged, &window, [&](const QString &text) {
        if (text == "a")
            answer = confirmDestructive(&window, "Run a destructive query?", {}, "Run", alwaysSo);
    });
    const std::tuple<QList<Qt::Key>, std::optional<bool>, QString> cases[] {
        { { Qt::Key_Return }, false, "a" },
        { { Qt::Key_Escape }, false, "a" },
        { { Qt::Key_Space }, false, "a" },
        { { Qt::Key_Tab, Qt::Key_Return }, true, "a" },
        { { Qt::Key_Right, Qt::Key_Space }, true, "a" },
        { { Qt::Key_B, Qt::Key_Space, Qt::Key_C }, {}, "ab c" },
    };
    for (const auto &[keys, expected, text] : cases) {
        field->clear();
        press(Qt::Key_A);
        for (const Qt::Key key : keys)
            press(key);
        EXPECT_EQ(field->text(), text);
        if (!expected)
            clickButton(waitForSheet(), "Cancel");
        EXPECT_EQ(answer.isFinished() && answer.result(), expected.value_or(false)) << keys.first();
        EXPECT_FALSE(frontSheet() || waitingQuestion()) << keys.first();
    }
    answer = confirmDestructive(&window, "Run a destructive query?", {}, "Run", alwaysSo);
    press(Qt::Key_Return); // which has waited in the queue meanwhile
    EXPECT_TRUE(answer.isFinished());
    EXPECT_FALSE(frontSheet() || waitingQuestion());
}

TEST_F(LateAlerts, GiveWayToALetterThatReplacesNothingOfWhatTheyAskAbout)
{
    auto *editor = new QPlainTextEdit("DELETE");
    window.layout()->addWidget(editor);
    editor->show();
    editor->setFocus();
    editor->selectAll();
    confirmDestructive(editor, "Run a destructive query?", {}, "Run", alwaysSo);
    press(Qt::Key_S);
    EXPECT_EQ(editor->toPlainText(), "DELETEs");
    clickButton(waitForSheet(), "Cancel");
}

TEST_F(LateAlerts, GiveWayToTheKeysOfTheWindow)
{
    int tabs = 0;
    handleCommand(&window, Command::newSQLTab, [&tabs] { ++tabs; });
    window.addAction(commandAction(Command::newSQLTab));
    press(Qt::Key_Return);
    end.finish();
    ASSERT_TRUE(eventually([] { return frontSheet(); }));
    QTest::qWait(2 * int(QuestionBar::reactionTime.count()));
    press(Qt::Key_C, Qt::ControlModifier);
    EXPECT_TRUE(frontSheet()) << "the message may be copied";
    press(Qt::Key_T, Qt::ControlModifier);
    press(Qt::Key_S);
    EXPECT_EQ(tabs, 1);
    EXPECT_EQ(field->text(), "s");
    EXPECT_FALSE(frontSheet());
    clickButton(waitForSheet(), "Cancel");

    auto *form = new Sheet("Password", &window);
    auto *password = new QLineEdit;
    password->setEchoMode(QLineEdit::Password);
    form->content()->addWidget(password);
    form->open();
    for (const int count : { 2, 3 }) {
        press(Qt::Key_A, Qt::ControlModifier);
        press(Qt::Key_P);
        press(Qt::Key_T, Qt::ControlModifier);
        press(Qt::Key_S);
        EXPECT_EQ(tabs, count);
        EXPECT_EQ(password->text(), "p") << "which nobody can read";
        EXPECT_EQ(waitForSheet(), form);
    }
    form->reject();
}

TEST_F(LateAlerts, HandNoKeyOnToAShell)
{
    const auto isShown = [] { return frontSheet() && visibleTexts(frontSheet()).contains("Try again?"); };
    int palettes = 0;
    handleCommand(&window, Command::commandPalette, [&palettes] { ++palettes; });
    window.addAction(commandAction(Command::commandPalette));
    KeyCatcher shell;
    window.layout()->addWidget(&shell);
    shell.show();
    press(Qt::Key_Return);
    end.finish();
    shell.setFocus();
    ASSERT_TRUE(eventually(isShown));
    for (const Qt::Key key : { Qt::Key_Y, Qt::Key_Return, Qt::Key_Escape })
        press(key);
    EXPECT_TRUE(isShown()) << "nothing so soon is an answer either";
    press(Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(palettes, 1);
    EXPECT_TRUE(shell.hasFocus());
    EXPECT_EQ(shell.keys, "");
    clickButton(waitForSheet(), "Cancel");
}

TEST_F(LateAlerts, HandNoKeyOnThatWasMeantForAnotherWindow)
{
    QWidget settings;
    showAndActivate(&settings, 200, 100);
    const QFuture<bool> answer = confirmDestructive(&window, "Quit?", {}, "Quit", alwaysSo);
    ASSERT_TRUE(eventually([this] { return window.isActiveWindow(); }));
    press(Qt::Key_4);
    EXPECT_EQ(field->text(), "");
    EXPECT_FALSE(answer.isFinished());
    press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_TRUE(answer.result());
}

TEST_F(LateAlerts, LeaveItToWhoeverTypesOn)
{
    press(Qt::Key_Return);
    press(Qt::Key_A);
    end.finish();
    ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    for (const Qt::Key key : { Qt::Key_Space, Qt::Key_B, Qt::Key_Escape })
        press(key);
    EXPECT_EQ(field->text(), "a b");
    EXPECT_FALSE(frontSheet());
    savePictures(&window, "question-bar");

    clickButton(waitForSheet(), "Try");
    ASSERT_TRUE(eventually([] { return frontSheet() && visibleTexts(frontSheet()).contains("Connection Failed"); }))
        << "who has answered waits again";
    press(Qt::Key_Return);
    EXPECT_TRUE(field->hasFocus());
}

TEST_F(LateAlerts, GiveTheKeyboardBackWhereItWasBeforeTab)
{
    press(Qt::Key_Return);
    press(Qt::Key_A);
    end.finish();
    ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    QAbstractButton *show = findButton(waitingQuestion(), "Show…");
    ASSERT_TRUE(eventually([&] {
        if (!show->hasFocus())
            press(Qt::Key_Tab);
        else
            press(Qt::Key_Space);
        return frontSheet();
    }));
    press(Qt::Key_Escape);
    EXPECT_TRUE(field->hasFocus());
}

TEST_F(LateAlerts, GoTogetherWithTheirDialogAndNoneComesFirstForAnInstant)
{
    auto dialog = std::make_unique<QDialog>(&window);
    for (int count = 0; count < 3; ++count)
        Sheet::notice("exclamationmark.triangle", "File Not Found", {}, dialog.get())->waitInBar();
    QuestionBar *bar = QuestionBar::shared();
    ASSERT_TRUE(bar->isVisible());
    window.hide();
    dialog.reset();
    EXPECT_TRUE(eventually([bar] { return bar->isHidden(); }));
    EXPECT_FALSE(bar->isWindow());
}

TEST_F(LateAlerts, SpeakOfWhatIsStillSo)
{
    QString text = "a";
    int changes = 1;
    const auto questions = [&] {
        QList<Question> open { { "Discard the text?", {}, "Discard", text } };
        if (changes > 0)
            open << Question { QString("Discard %1 changes?").arg(changes), {}, "Discard" };
        return open;
    };
    const auto isAsked = [](const QString &title) {
        return eventually([&] { return frontSheet() && visibleTexts(frontSheet()).contains(title); });
    };
    auto mayGo = agreeToAll(&window, alwaysSo, questions, {});
    ASSERT_TRUE(isAsked("Discard the text?"));
    clickButton(frontSheet(), "Discard");
    ASSERT_TRUE(isAsked("Discard 1 changes?"));
    press(Qt::Key_B);
    text = "ab";
    changes = 2;
    ASSERT_TRUE(eventually([] {
        return waitingQuestion() && visibleTexts(waitingQuestion()).contains("Discard the text?");
    })) << "the letter typed since was not part of the answer";
    clickButton(waitForSheet(), "Discard");
    ASSERT_TRUE(isAsked("Discard 2 changes?"));
    clickButton(frontSheet(), "Discard");
    EXPECT_TRUE(wait(std::move(mayGo)));
}

TEST_F(LateAlerts, AreNeverAYesWithoutAnAnswer)
{
    // Agreed to without a word, like saving the tabs before the program quits.
    const Question silent { .title = "Save?", .ask = [](StillSo) -> QCoro::Task<bool> { co_return true; } };
    const QList<Question> running { { "Stop the running query?", {}, "Stop" }, silent };
    const QList<Question> open { { "Roll back the open transaction?", {}, "Roll Back" }, silent };
    const auto notes = [this] {
        QStringList titles;
        for (const auto *note : window.findChildren<ToastView *>())
            titles << note->accessibleName();
        return titles;
    };
    QList<Question> now = running;
    const auto quit = [&] { return agreeToAll(&window, alwaysSo, [&] { return now; }, "Brindle did not quit"); };
    field->setText("SELECT");

    auto mayQuit = quit();
    ASSERT_TRUE(eventually([] { return frontSheet(); }));
    const auto answerTooLate = [this] {
        field->selectAll();
        for (const Qt::Key key : { Qt::Key_Space, Qt::Key_Return })
            press(key);
    };
    QObject::connect(frontSheet(), &QDialog::finished, field, answerTooLate, Qt::QueuedConnection);
    now = { silent };
    EXPECT_FALSE(wait(std::move(mayQuit)));
    EXPECT_EQ(notes(), QStringList("Brindle did not quit"));
    press(Qt::Key_A);
    press(Qt::Key_Space);
    EXPECT_EQ(field->text(), "a ");

    now = running;
    mayQuit = quit();
    ASSERT_TRUE(eventually([] { return frontSheet(); }));
    now = open;
    ASSERT_TRUE(eventually([] { return frontSheet() && findButton(frontSheet(), "Roll Back"); }));
    clickButton(frontSheet(), "Roll Back");
    EXPECT_TRUE(wait(std::move(mayQuit))) << "what it turned into was answered";
    EXPECT_EQ(notes().size(), 1);
}

TEST_F(LateAlerts, GoWithTheViewThatAsks)
{
    const auto ask = [](QWidget *view, StillSo isStillSo) -> QCoro::Task<bool> {
        co_return co_await awaitFor(view, confirmDestructive(view, "Save this notebook?", {}, "Save", isStillSo));
    };
    auto notebook = std::make_unique<QWidget>(&window);
    const auto questions = [&] {
        return notebook ? QList { Question { .title = "Save?", .ask = std::bind_front(ask, notebook.get()) } }
                        : QList<Question>();
    };
    auto mayQuit = agreeToAll(&window, alwaysSo, questions, {});
    ASSERT_TRUE(eventually([] { return frontSheet(); }));
    notebook.reset();
    EXPECT_FALSE(wait(std::move(mayQuit)));
    EXPECT_FALSE(frontSheet() || waitingQuestion());
}

TEST_F(LateAlerts, HideNoQuestionBehindAMessage)
{
    showUnaskedAlert(&window, "Connection Failed", "The server is down.");
    press(Qt::Key_Return);
    press(Qt::Key_A);
    end.finish();
    EXPECT_TRUE(eventually([] { return visibleTexts(waitingQuestion()).contains("Try again?"); }));
    clickButton(waitForSheet(), "Cancel");
    clickButton(waitForSheet(), "OK");
}
