#include "ui/overlays/KeyablePanel.h"

#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/Layouts.h"

#include <QLineEdit>
#include <QShortcut>
#include <QWindow>

TEST(KeyablePanel, GoesWithAClickBesideItOrWithTheKeyboard)
{
    QWidget window;
    auto *first = new QLineEdit;
    auto *second = new QLineEdit;
    stackFlush(&window, { first, second });
    showAndActivate(&window);
    const auto open = [&] {
        first->setFocus();
        auto *content = new QLineEdit;
        content->setFixedSize(300, 200);
        const QPointer panel = new KeyablePanel(content, &window);
        EXPECT_TRUE(content->hasFocus());
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, content->geometry().center());
        EXPECT_TRUE(panel->isVisible());
        return panel;
    };

    QPointer panel = open();
    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, { 5, 5 });
    EXPECT_TRUE(eventually([&] { return !panel; }));
    EXPECT_TRUE(first->hasFocus());

    panel = open();
    second->setFocus();
    EXPECT_TRUE(eventually([&] { return !panel; }));
    EXPECT_TRUE(second->hasFocus());

    panel = open();
    auto *next = new KeyablePanel(new QLineEdit, &window);
    EXPECT_TRUE(eventually([&] { return !panel; }));
    next->dismiss();
    EXPECT_TRUE(first->hasFocus());
}

TEST(KeyablePanel, NoReturnRunsWhatLiesBehind)
{
    QWidget window;
    auto *field = new QLineEdit;
    stackFlush(&window, { field });
    int runs = 0;
    QObject::connect(new QShortcut(QKeySequence("Ctrl+Return"), &window), &QShortcut::activated, [&] { ++runs; });
    showAndActivate(&window);
    field->setFocus();
    QTest::keyClick(field, Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(runs, 1);
    auto *content = new QLineEdit;
    new KeyablePanel(content, &window);
    QTest::keyClick(content, Qt::Key_Return, Qt::ControlModifier);
    EXPECT_EQ(runs, 1);
}
