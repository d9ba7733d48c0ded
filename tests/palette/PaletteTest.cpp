/*
 * Tests the command palette from scoring and ranking up to the keys and clicks that run an item.
 * Ranking tests fill a controller directly; tests of the view open it with a pending load, type
 * into its field and compare a log of what was dismissed or run. The last tests load real items
 * from the shared history store and watch which notifications their actions send. That store and
 * the settings outlive a single test, so tests that depend on their content prepare it first.
 */
#include "model/NotificationNames.h"
#include "model/store/HistoryStore.h"
#include "palette/CommandPaletteList.h"
#include "palette/CommandPaletteView.h"
#include "palette/PaletteItems.h"
#include "platform/Settings.h"
#include "platform/UUID.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QLineEdit>

namespace {

using enum CommandPaletteCategory;
using namespace std::chrono;

QStringList titlesOf(const CommandPaletteController &controller)
{
    QStringList titles;
    for (int position = 0; position < controller.count(); ++position)
        titles << controller.itemAt(position).title;
    return titles;
}

// Members are destroyed in reverse order, so the view goes before the promise it waits for and
// before the log its signal writes to.
class Palette : public testing::Test {
protected:
    // The order within a category is what an empty search shows. Running an item logs its title.
    // The last field is true for what belongs to a connection, here everything but the actions.
    QList<CommandPaletteItem> sampleItems()
    {
        QList<CommandPaletteItem> items;
        const auto add = [&](CommandPaletteCategory category, const QStringList &titles) {
            for (const QString &title : titles)
                items.append({ title,
                               title,
                               "users",
                               "clock",
                               category,
                               {},
                               [this, title] { ran << title; },
                               category != actions });
        };
        add(tables, { "abusers", "old_users", "users_2", "Users", "a", "b", "c", "d" });
        add(queries, { "Active users" });
        add(history, { "select * from users" });
        add(actions, { "Toggle History" });
        return items;
    }

    // Opens the view while its items are still loading, so that a test can type before they
    // arrive. The view asks the given function whether the connection is still the same.
    void open()
    {
        loading.start();
        view = std::make_unique<CommandPaletteView>(asTask(loading.future()), [this] { return isSameConnection; });
        QObject::connect(view.get(), &CommandPaletteView::dismissed, [this] { ran << "dismissed"; });
        showAndActivate(view.get());
        field = view->findChild<QLineEdit *>();
    }
    void finishLoading()
    {
        loading.addResult(sampleItems());
        loading.finish();
        // The items reach the view through the event loop, so the list may still be empty right
        // after the promise is finished.
        ASSERT_TRUE(eventually([this] { return view->controller().count() > 0; }));
    }

    // Holds, in order, the titles of items that ran and the signals observed.
    QStringList ran;
    bool isSameConnection = true;
    QPromise<QList<CommandPaletteItem>> loading;
    std::unique_ptr<CommandPaletteView> view;
    QLineEdit *field = nullptr;
};

TEST_F(Palette, ScoresWholeTitlesBeginningsAndWords)
{
    // A whole title scores above 2, a beginning 1.8, the beginning of a later word 1.5 and a match
    // inside a word 1. In "abuse_user" the query first occurs inside "abuse" and again at the
    // start of "user": the better place counts, and an underscore separates words.
    const std::tuple<QString, QString, double> cases[] {
        { "toggle history", "toggle history", 2.3 },
        { "toggle history", "hist", 1.5 },
        { "toggle history", "tog", 1.8 },
        { "toggle history", "story", 1 },
        { "toggle history", "xyz", 0 },
        { "users", "users", 2.8 },
        { "abuse_user", "use", 1.5 },
    };
    for (const auto &[title, query, score] : cases)
        EXPECT_DOUBLE_EQ(CommandPaletteController::matchScore(title, query).value_or(0), score) << query;
}

TEST_F(Palette, RanksTitlesWithinTheCategoryThatPrefixOrChipNames)
{
    // From best to worst: the whole title, its beginning, a later word, the inside of a word.
    const QStringList userTables { "Users", "users_2", "old_users", "abusers" };
    // An empty search stops after seven tables, while a lone @ lists all eight. Spaces around the
    // text and its case do not matter. With "#us" the prefix wins over the chip for tables.
    const std::tuple<QString, std::optional<CommandPaletteCategory>, QStringList> cases[] {
        { "", {}, { "abusers", "old_users", "users_2", "Users", "a", "b", "c" } },
        { " USERS ", {}, { "Users", "users_2", "old_users", "Active users", "select * from users" } },
        { "users", tables, userTables },
        { "@ users", {}, userTables },
        { "@", {}, { "abusers", "old_users", "users_2", "Users", "a", "b", "c", "d" } },
        { "  #us", tables, { "Active users" } },
        { "", history, { "select * from users" } },
        { ">users", {}, {} },
    };
    for (const auto &[text, chip, titles] : cases) {
        CommandPaletteController controller;
        controller.setItems(sampleItems());
        controller.setSearchText(text);
        if (chip)
            controller.setSelectedCategory(*chip);
        EXPECT_EQ(titlesOf(controller), titles) << text;
        // The sections must together hold as many positions as there are rows, or some row would
        // be missing or drawn twice.
        qsizetype listed = 0;
        for (const auto &section : controller.sections())
            listed += section.positions.size();
        EXPECT_EQ(listed, titles.size()) << text;
    }
}

TEST_F(Palette, OfTwoNamesThatDifferInCaseTheTypedOneComesFirst)
{
    CommandPaletteController controller;
    // Both match equally well apart from case, so whichever comes first in the list, one of the
    // two searches has to change the order.
    controller.setItems({ { .title = "Northwind" }, { .title = "northwind" } });
    for (const QString typed : { "northwind", "Northwind" }) {
        controller.setSearchText(typed);
        EXPECT_EQ(controller.itemAt(0).title, typed);
    }
}

TEST_F(Palette, UsesOutlastARestartFadeAndAreForgotten)
{
    // Stored data that cannot be parsed must count as no uses, not prevent new ones from being
    // recorded.
    settings().setValue(SettingKey<QByteArray> { "commandPaletteFrecency" }, "[broken");
    // In whole seconds, the time stays the same even if storing it drops fractions, and the exact
    // scores below hold.
    const Timestamp then = floor<seconds>(currentTimestamp());
    // A new object for each use shows that the uses add up through the settings and not in memory.
    for (int use = 0; use < 3; ++use)
        Frecency(then).recordUse("abusers");
    settings().reload();

    CommandPaletteController controller;
    controller.setItems(sampleItems());
    controller.setSearchText("user");
    // Here "user" is merely inside "abusers" but begins "Users". Three recent uses outweigh that.
    EXPECT_EQ(controller.itemAt(0).title, "abusers");
    controller.setSearchText("users");
    EXPECT_EQ(controller.itemAt(0).title, "Users") << "a name that is typed in full means itself";

    EXPECT_DOUBLE_EQ(Frecency(then).score("abusers"), 4);
    // A clock that has been set back puts the uses in the future, which must not raise their
    // score.
    EXPECT_DOUBLE_EQ(Frecency(then - days(9000)).score("abusers"), 4);
    // An unused item scores 1 and each fresh use adds 1. After seven days the share of the three
    // uses has shrunk by the factor e: 1 + 3 / 2.718 is about 2.104.
    EXPECT_NEAR(Frecency(then + days(7)).score("abusers"), 2.104, 0.001);
    EXPECT_GT(Frecency(then + days(89)).score("abusers"), 1);
    // Recording any use clears out those that are too old. The score is then exactly 1, even when
    // asked for the original time.
    Frecency(then + days(91)).recordUse("other");
    EXPECT_EQ(Frecency(then).score("abusers"), 1);
}

TEST_F(Palette, KeysReachTheListedRowsAndRunAnItemOnce)
{
    open();
    finishLoading();
    const auto outcomeOf = [this](const QString &text, const QString &keys) {
        // Setting a text and clearing it guarantees a change even if the field was already empty,
        // so each case starts with a fresh list and selection.
        field->setText("?");
        field->clear();
        QTest::keyClicks(field, text);
        for (const QString &name : keys.split(' ')) {
            const QKeyCombination key = QKeySequence(name)[0];
            QTest::keyClick(field, key.key(), key.keyboardModifiers());
        }
        // Takes the log and empties it for the next case.
        return std::exchange(ran, {}).join(' ');
    };
    // Ctrl with a digit runs the row of that number and does nothing where there is none: an empty
    // search has seven rows. Up from the first row wraps to the last. Tab moves through the chips
    // rather than the rows, so two steps lead from everything past tables to queries, and
    // Shift+Tab goes back around to history.
    const std::array<QString, 3> cases[] {
        { "", "Ctrl+8 Ctrl+0", "" },
        { "", "Up Return", "dismissed c" },
        { "@users", "Up Down Down Enter", "dismissed users_2" },
        // The best match is the middle one of three rows.
        { "t", "Return", "dismissed Toggle History" },
        { "t", "Up Return", "dismissed Active users" },
        { "t", "Down Return", "dismissed select * from users" },
        { "t", "Down Down Return", "dismissed Active users" },
        { "old", "Ctrl+2 Ctrl+1", "dismissed old_users" },
        { "users", "Tab Tab Return", "dismissed Active users" },
        { "users", "Shift+Tab Return", "dismissed select * from users" },
        { "xyz", "Down Return", "dismissed" },
        { "users", "Esc", "dismissed" },
    };
    for (const auto &[text, keys, outcome] : cases)
        EXPECT_EQ(outcomeOf(text, keys), outcome) << keys;
}

TEST_F(Palette, AClickedChipStaysChosenAndAClickedRowRuns)
{
    open();
    finishLoading();
    clickButton(view.get(), "Actions");
    // This chip works by writing its prefix into the field. Choosing another one must remove it,
    // or the prefix would still decide the category.
    EXPECT_EQ(field->text(), ">");
    clickButton(view.get(), "History");
    EXPECT_EQ(titlesOf(view->controller()), QStringList("select * from users"));

    clickButton(view.get(), "Tables");
    // Below the section's header and one full row, five pixels further down lies in the second
    // row.
    QTest::mouseClick(view->findChild<CommandPaletteList *>()->viewport(), Qt::LeftButton, {},
                      { 300, CommandPaletteList::headerHeight + CommandPaletteList::rowHeight + 5 });
    EXPECT_EQ(ran, (QStringList { "dismissed", "old_users" }));
}

TEST_F(Palette, WhatIsTypedBeforeTheItemsComeCounts)
{
    open();
    // Return comes before there is anything to choose from. It must be remembered and applied once
    // the items are there.
    QTest::keyClicks(field, "toggle\r");
    EXPECT_EQ(ran, QStringList());
    finishLoading();
    EXPECT_EQ(ran, (QStringList { "dismissed", "Toggle History" }));
}

TEST_F(Palette, WhatIsTypedAfterTheChoiceIsForWhatItOpens)
{
    open();
    QLineEdit opened(view.get());
    opened.show();
    // Stands for the editor that an item opens: it takes the focus as soon as the palette is
    // dismissed.
    QObject::connect(view.get(), &CommandPaletteView::dismissed, &opened, qOverload<>(&QWidget::setFocus));
    // After the first Return the choice is made. Later characters are held back for the new field,
    // without the Tab and the second Return, which leaves "select 1".
    QTest::keyClicks(field, "toggle\r\tse\rlect 1");
    EXPECT_EQ(field->text(), "toggle");
    EXPECT_FALSE(findButton(view.get(), "Tables")->isEnabled());
    finishLoading();
    EXPECT_EQ(ran, (QStringList { "dismissed", "Toggle History" }));
    EXPECT_EQ(opened.text(), "select 1");
}

TEST_F(Palette, WhatBelongsToTheConnectionBeforeDoesNothing)
{
    open();
    QObject::connect(view.get(), &CommandPaletteView::outdated, [this] { ran << "outdated"; });
    finishLoading();
    // Changed after loading, so the check has to happen when an item is run.
    isSameConnection = false;
    QTest::keyClicks(field, "users\r");
    EXPECT_EQ(std::exchange(ran, {}), (QStringList { "dismissed", "outdated" }));
    field->setText("toggle");
    QTest::keyClick(field, Qt::Key_Return);
    // An action does not depend on the connection and still runs.
    EXPECT_EQ(ran, (QStringList { "dismissed", "Toggle History" }));
}

TEST_F(Palette, ShortensTheLastTwentyQueriesAndOpensThemWhole)
{
    // With its line breaks turned into spaces and the outer ones removed, this has 7 + 113 = 120
    // characters and is shown whole. One more letter makes it 121, and the title is cut to 120
    // with dots added.
    const QString longest = "\nselect\n" + QString(113, 'x');
    // More than the twenty that are listed, and older than the two entries that follow.
    for (int number = 0; number < 25; ++number)
        wait(HistoryStore::shared().add({ .sql = "select 1", .executedAt = currentTimestamp() - hours(1) }));
    wait(HistoryStore::shared().add({ .sql = longest + '\n',
                                      .executedAt = currentTimestamp() - minutes(1),
                                      .status = HistoryEntry::Status::cancelled }));
    wait(HistoryStore::shared().add({ .sql = longest + 'y', .rowsAffected = 3 }));

    QList<CommandPaletteItem> items = wait(loadPaletteItems({}));
    items.removeIf([](const CommandPaletteItem &item) { return item.category != history; });
    ASSERT_EQ(items.size(), 20);
    EXPECT_EQ(items[1].title, "select " + QString(113, 'x'));
    EXPECT_EQ(items[0].title, items[1].title + "...");
    EXPECT_TRUE(items[0].subtitle.contains(" · 3 rows"));
    EXPECT_TRUE(items[1].subtitle.contains(" · cancelled"));

    const QObject owner;
    notifications().observe(brindleRunSQL, &owner, [this](const RunSQLRequest &request) { ran << request.sql; });
    items[0].action();
    // The action passes on the original text with its line breaks, not the shortened title.
    EXPECT_EQ(ran, QStringList(longest + 'y'));
}

TEST_F(Palette, AQueryRunsAgainOnlyIfItReadsAndOnTheDatabaseOnWhichItRan)
{
    const Connection production { .name = "Production", .database = "shop" };
    const Connection staging { .name = "Staging", .database = "shop" };
    const QObject owner;
    notifications().observe(brindleRunSQL, &owner,
                            [this](const RunSQLRequest &request) { ran << (request.run ? "runs" : "opens"); });
    const QString reading = "SELECT * FROM orders";
    // Each case holds the query, its connection and database, the end of the subtitle and the
    // outcome. A query runs at once if it just reads and comes from the active connection and
    // database. Otherwise it is only opened, and a foreign origin is named in the subtitle; an id
    // that matches no connection reads as "another connection".
    const std::array<QString, 5> cases[] {
        { reading, uuidText(production.id), "shop", "0 rows", "runs" },
        { "UPDATE orders SET sum = sum * 2", uuidText(production.id), "shop", "0 rows", "opens" },
        { reading + "; DELETE FROM orders", uuidText(production.id), "shop", "0 rows", "opens" },
        { reading, uuidText(production.id), "scratch", "from scratch", "opens" },
        { reading, uuidText(staging.id), "shop", "from Staging", "opens" },
        { reading, uuidText(QUuid::createUuid()), "shop", "from another connection", "opens" },
    };
    for (const auto &[sql, connectionId, database, subtitleEnd, outcome] : cases) {
        // Leaves a single entry in the history, so the first history item found is the one from
        // this case.
        wait(HistoryStore::shared().clear());
        wait(HistoryStore::shared().add({ .sql = sql, .connectionId = connectionId, .databaseName = database }));
        const auto items
            = wait(loadPaletteItems({ .connections = { production, staging }, .activeConnection = production }));
        const auto item = std::ranges::find(items, history, &CommandPaletteItem::category);
        ASSERT_NE(item, items.end());
        EXPECT_TRUE(item->subtitle.endsWith(" · " + subtitleEnd)) << item->subtitle;
        item->action();
        EXPECT_EQ(std::exchange(ran, {}), QStringList(outcome)) << sql << subtitleEnd;
    }
}

TEST_F(Palette, OpensMongoDBsCollectionsAndHistoryInItsOwnTabs)
{
    // The entry names no database, so the "zoo" expected in its request comes from the active
    // connection.
    wait(HistoryStore::shared().add({ .sql = "db.cats.find()" }));
    Connection mongo;
    mongo.type = DatabaseType::mongodb;
    mongo.database = "zoo";
    const QObject owner;
    notifications().observe(brindleBrowseCollection, &owner,
                            [this](const auto &request) { ran << request.database + '/' + request.name; });
    notifications().observe(brindleOpenMongoQuery, &owner,
                            [this](const auto &request) { ran << request.database + '/' + request.text; });
    for (const auto &item : wait(loadPaletteItems({ .tables = { { "cats", "zoo" } }, .activeConnection = mongo }))) {
        // The list also holds items of other kinds, whose actions must not run here.
        if (item.title.contains("cats"))
            item.action();
    }
    EXPECT_EQ(ran, (QStringList { "zoo/cats", "zoo/db.cats.find()" }));
}

}
