// The slots that features fill.

#include "app/features/Features.h"
#include "app/window/MainSplitViewController.h"
#include "app/window/SidePane.h"
#include "platform/waiting/Await.h"
#include "sidebar/SidebarContainerViewController.h"
#include "support/OutlineUser.h"
#include "support/SQLTestDatabase.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/SQLTabViewController.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "ui/Commands.h"

#include <QApplication>
#include <QLineEdit>
#include <QPromise>

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class LastingTab final : public TabViewController {
public:
    LastingTab(const TabModel &tab, TabsCoordinator &tabs, QStringList &events)
        : TabViewController(tab, tabs),
          m_events(events)
    {
        m_events << "made";
    }

    bool outlivesConnectionSwitch() const override { return true; }
    void didClose() override { m_events << "closed"; }
    void willQuit() override { m_events << "quit"; }

private:
    QStringList &m_events;
};

class Seams : public testing::Test, protected OutlineUser {
protected:
    Seams()
    {
        services.tabFactory.add<SQLTabViewController>(TabKind::Type::sql);
        tree = window.findChild<QTreeView *>("schemaTree");
        window.bringForward();
    }

    void connectTo(const SQLTestDatabase &database) { wait(services.connections.connect(database.connection)); }

    const SQLTestDatabase north { DatabaseType::sqlite, "CREATE TABLE fruit (id)" };
    const SQLTestDatabase south { DatabaseType::sqlite, "CREATE TABLE nuts (id)" };
    QStringList events;
    Services services;
    MainWindowController window { services };
};

}

TEST(QuitSteps, RunByStageAndNeitherAFailureNorAHangHoldsUpTheRest)
{
    using enum QuitSteps::Stage;
    QStringList events;
    QPromise<void> slow, stuck;
    QuitSteps steps;
    steps.add(release, "stuck", 1h, [&]() -> QCoro::Task<> {
        events << "stuck";
        co_await asTask(stuck.future());
    });
    steps.add(endWork, "slow", 1ms, [&]() -> QCoro::Task<> {
        co_await asTask(slow.future());
        events << "slow has ended";
    });
    steps.add(endWork, "failing", [] { throw Error("No"); });
    steps.add(stopServing, "first", [&] { events << "first"; });
    QObject::connect(&steps, &QuitSteps::finished, [&] { events << "finished"; });

    steps.run();
    ASSERT_TRUE(eventually([&] { return events.contains("stuck"); }));
    slow.finish();
    ASSERT_TRUE(eventually([&] { return events.contains("slow has ended"); }));
    EXPECT_FALSE(events.contains("finished"));
    stuck.finish();
    ASSERT_TRUE(eventually([&] { return events.contains("finished"); }));
    EXPECT_THAT(events, ElementsAre("first", "stuck", "slow has ended", "finished"));
}

TEST_F(Seams, ATabThatOutlivesASwitchIsToldOfItsCloseAndOfTheEnd)
{
    services.tabFactory.add(TabKind::Type::notebook,
                            [this](const TabModel &tab) { return new LastingTab(tab, services.tabs, events); });
    services.tabFactory.whenMade<SQLTabViewController>([this](SQLTabViewController &) { events << "sql"; });
    connectTo(north);
    services.tabs.openTab(TabKind::notebook(QUuid::createUuid()));
    connectTo(south);
    window.tabContents().prepareToQuit();
    connectTo(north);
    services.tabs.closeActiveTab();
    ASSERT_TRUE(eventually([this] { return events.contains("closed"); }));
    events.removeDuplicates();
    EXPECT_THAT(events, ElementsAre("sql", "made", "quit", "closed"));
}

TEST_F(Seams, SectionsStandAroundTheSchemaAndKeepTheirOpenRows)
{
    const auto showAccount = [this](const QString &title, std::vector<SidebarItem> projects, auto onUnfold) {
        const SidebarItem account { .id = "1",
                                    .title = title,
                                    .symbolName = "folder",
                                    .detail = "1 project",
                                    .children = std::move(projects),
                                    .onUnfold = onUnfold };
        window.sidebar().setSection({ "ACCOUNTS", SidebarSection::Place::aboveSchema, { account } });
    };
    const SidebarItem project { .id = "a",
                                .title = "Shop",
                                .symbolName = "link",
                                .onOpen = [this] { events << "opened"; },
                                .fillMenu = [](QMenu &menu) { menu.addAction("Forget"); } };
    window.sidebar().setSection({ .title = "NOTES", .items = { { .title = "Plans", .symbolName = "doc.text" } } });
    showAccount("Mina", {}, [&] { showAccount("Mina Park", { project }, nullptr); });
    EXPECT_THAT(rows(), ElementsAre("ACCOUNTS", " Mina", "NOTES", " Plans"));

    doubleClick("Mina");
    click("Mina Park");
    QTest::keyClick(window.focusWidget(), Qt::Key_Down);
    QTest::keyClick(window.focusWidget(), Qt::Key_Up);
    EXPECT_TRUE(events.isEmpty()) << "the arrow keys open nothing";
    click("Shop");
    EXPECT_TRUE(eventually([this] { return !events.isEmpty(); }));
    savePictures(&window, "app-sections");
    connectTo(north);
    window.findChild<QLineEdit *>("schemaFilter")->setText("nothing");
    EXPECT_THAT(rows(), ElementsAre("ACCOUNTS", " Mina Park", "  Shop", "SCHEMA", "SAVED QUERIES", "NOTES", " Plans"));
    EXPECT_THAT(events, ElementsAre("opened"));
    EXPECT_THAT(titles(openMenu("Shop")), ElementsAre("Forget"));
}

TEST_F(Seams, APaneIsMadeWhenFirstOpenedAndTakesTheKeyboardWhileItIsOpen)
{
    connectTo(north);
    const int sidebarWidth = window.sidebar().width();
    for (SidePane *pane : { &window.drawer(), &window.rightColumn() }) {
        pane->setContentMaker([] { return new QLineEdit; });
        pane->setOpenSize(300);
        EXPECT_FALSE(pane->content());
        for (int round = 0; round < 2; ++round) {
            pane->toggle();
            EXPECT_EQ(window.focusWidget(), pane->content());
            dispatchCommand(Command::toggleHistory);
            EXPECT_TRUE(eventually([pane] { return pane->currentSize() == 300; }));
            EXPECT_EQ(window.sidebar().width(), sidebarWidth);
            pane->content()->setFocus();
            pane->toggle();
            EXPECT_TRUE(window.visibleTab()->isAncestorOf(window.focusWidget()));
            EXPECT_TRUE(eventually([pane] { return !pane->content()->isVisible() && pane->currentSize() == 0; }));
        }
    }
}

TEST_F(Seams, TheRightColumnGivesWayBeforeTheTabs)
{
    SidePane &column = window.rightColumn();
    column.setContentMaker([] { return new QLineEdit; });
    column.setOpen(true);
    for (const auto &[width, expected] : { std::pair(1400, 360), { 1024, 280 }, { 1400, 360 } }) {
        window.resize(width, 700);
        EXPECT_TRUE(eventually([&] { return column.currentSize() == expected; }))
            << width << ' ' << column.currentSize();
    }
}

TEST_F(Seams, TheRightColumnKeepsTheWidthThatTheUserGaveIt)
{
    SidePane &column = window.rightColumn();
    column.setContentMaker([] { return new QLineEdit; });
    column.setOpen(true);
    auto *split = window.findChild<MainSplitViewController *>();
    const auto drag = [&](int divider, int by) {
        QWidget *handle = split->handle(divider);
        ASSERT_TRUE(eventually([handle] { return handle->isVisible(); }));
        const auto send = [handle](QEvent::Type type, int x) {
            const QPointF place(x, 100);
            QMouseEvent event(type, place, handle->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, {});
            QCoreApplication::sendEvent(handle, &event);
        };
        send(QEvent::MouseButtonPress, 0);
        send(QEvent::MouseMove, by);
        send(QEvent::MouseButtonRelease, 0);
    };
    const auto widthIn = [&](int windowWidth) {
        window.resize(windowWidth, 700);
        EXPECT_TRUE(eventually([&] { return split->width() == windowWidth; }));
        return column.currentSize();
    };
    ASSERT_EQ(widthIn(1024), 280);
    drag(2, -70);
    const int given = column.currentSize();
    EXPECT_GT(given, 340);
    EXPECT_EQ(widthIn(1023), given - 1) << "the centre keeps what the user has left it";
    drag(1, -20);
    EXPECT_EQ(widthIn(1400), given);
    EXPECT_EQ(widthIn(920), 280);
}

TEST_F(Seams, TheSwitcherOffersWhatFeaturesAdd)
{
    services.connections.saveConnection({ .name = "Ledger" });
    SwitcherActions &actions = window.sidebar().switcherActions();
    actions.buttons << SwitcherActions::Button { "Copies…", "folder", [this] { events << "copies"; } };
    actions.menuItems << SwitcherActions::MenuItem { "Ping", "bolt",
                                                     [this](const Connection &each) { events << each.name; } };
    clickButton(&window, "Choose connection");
    clickButton(QApplication::activePopupWidget(), "Copies…");
    EXPECT_FALSE(QApplication::activePopupWidget());
    clickButton(&window, "Choose connection");
    clickButton(QApplication::activePopupWidget(), "Actions for Ledger");
    choose(qobject_cast<QMenu *>(QApplication::activePopupWidget()), "Ping");
    EXPECT_THAT(events, ElementsAre("copies", "Ledger"));
}
