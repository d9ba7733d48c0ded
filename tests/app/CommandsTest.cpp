// Nothing that the window offers is dead.

#include "AppTest.h"

#include "app/features/Features.h"
#include "support/KeyRing.h"
#include "support/MongoServer.h"
#include "ui/Commands.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDialog>

using testing::ElementsAre;

namespace {

class Commands : public AppTest { };

}

TEST_F(Commands, EachIsAnsweredSomewhere)
{
    QList<Command> unanswered = allCommands();
    const auto strikeAnswered = [&unanswered] { unanswered.removeIf(canDispatchCommand); };
    qputenv("SHELL", "/bin/bash");
    KeyRing::use();
    const MongoServer server;
    Connection shop = server.database().connection;
    shop.name = "Shop";
    ConnectionManager().saveConnection(shop);
    saveOrchard("North");
    start();
    connectTo("Shop");
    strikeAnswered();

    connectTo("North");
    run("SELECT * FROM fruit");
    grid();
    strikeAnswered();
    write("SELECT 1");
    for (const Command command : { Command::undo, Command::selectAll }) {
        ASSERT_TRUE(dispatchCommand(command));
        strikeAnswered();
    }
    write("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n");
    press("Ctrl+Return");
    strikeAnswered();
    ASSERT_TRUE(dispatchCommand(Command::stopQuery));

    while (tabTitles().size() < 9)
        ASSERT_TRUE(dispatchCommand(Command::newSQLTab));
    ASSERT_TRUE(dispatchCommand(Command::switchToNotebook));
    ASSERT_TRUE(eventually([this] { return visibleTab()->findChild<QPlainTextEdit *>(); }));
    strikeAnswered();
    ASSERT_TRUE(dispatchCommand(Command::newTerminal));
    ASSERT_TRUE(eventually([this] { return findButton(window, "Connect via…"); }));
    strikeAnswered();

    QStringList titles;
    for (const Command command : std::as_const(unanswered))
        titles << commandAction(command)->text();
    EXPECT_THAT(titles, ElementsAre("Check for Updates..."));
    app->shutDown();
    waitForEnd();
}

TEST_F(Commands, TheToolbarSaysWhyItOpensNoTab)
{
    start();
    QTest::mouseClick(window->findChild<SegmentedPicker *>(), Qt::LeftButton);
    const auto *toast = window->findChild<ToastView *>();
    ASSERT_TRUE(toast);
    EXPECT_TRUE(toast->accessibleName().startsWith("Choose a connection first"));
}

TEST_F(Commands, QuitPassesAnAlertAndAsksBeforeItGivesUpAForm)
{
    start();
    dispatchCommand(Command::about);
    waitForSheet();
    press("Ctrl+Q");
    waitForEnd();

    start();
    dispatchCommand(Command::newConnection);
    const QDialog *form = waitForSheet();
    type("sqlite");
    press("Ctrl+Q");
    ASSERT_TRUE(shows("Quit while a dialog is open?"));
    answer("Cancel");
    ASSERT_EQ(frontSheet(), form);
    EXPECT_EQ(QApplication::focusWidget()->property("text").toString(), "sqlite");
    press("Ctrl+Q");
    clickButton(waitForSheet(), "Quit");
    waitForEnd();
}

TEST(TabKinds, AllButTheORMExportHaveAViewOfTheirOwn)
{
    Services services;
    MainWindowController window(services);
    addFeatures(services, window);
    const QList<TabKind> kinds { TabKind::sql(),
                                 TabKind::table({ "main", "fruit" }),
                                 TabKind::collection({ "shop", "orders" }),
                                 TabKind::mongoQuery(),
                                 TabKind::notebook(QUuid::createUuid()),
                                 TabKind::erd(),
                                 TabKind::schemaMap(),
                                 TabKind::drift(),
                                 TabKind::queryPlan(),
                                 TabKind::terminal(QUuid::createUuid()),
                                 TabKind::ormExport() };
    ASSERT_EQ(kinds.size(), std::ssize(rawValues(TabKind::Type {})));
    for (const TabKind &kind : kinds) {
        const std::unique_ptr<TabViewController> content(services.tabFactory.make({ .kind = kind }));
        EXPECT_EQ(content->inherits("PlaceholderTabViewController"), kind == TabKind::ormExport())
            << kind.defaultTitle();
    }
}
