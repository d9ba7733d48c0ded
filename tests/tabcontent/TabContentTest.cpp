/*
 * Puts a tab bar and a tab container into one window and checks how tabs appear, survive a switch
 * of connection, keep or yield the keyboard, and ask before work is lost. The container makes a
 * StandInTab for each tab, which writes its appearing, disappearing and stopping into a list that
 * the tests compare as text. Tests change the tabs through the shared coordinator or by posting
 * connection notifications, then read the widgets. Since tabs and cells are often deleted later
 * and not at once, a test runs the deferred deletions before it claims that something has gone.
 */
#include "grid/DataGridViewController.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Cause.h"
#include "support/EndlessResult.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "tabcontent/frame/TabBarView.h"
#include "tabcontent/frame/TabCellView.h"
#include "tabcontent/frame/TabContentContainer.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Commands.h"
#include "ui/feedback/EmptyStateView.h"
#include "ui/feedback/ToastView.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/QuestionBar.h"
#include "ui/overlays/Sheet.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QThreadPool>
#include <QTimer>
#include <QToolButton>

namespace {

/// Saves what is typed like an editor, and can be told to behave like a shell, a running query or an edited grid.
class StandInTab final : public TabViewController {
public:
    StandInTab(const TabModel &tab, TabsCoordinator &tabs, QStringList &steps)
        : TabViewController(tab, tabs),
          field(new QLineEdit(payload<SQLPayload>().sqlText, this)),
          m_steps(steps)
    {
        // Focus that is given to the tab lands in the field, so keys sent to the focused widget
        // show which tab has the keyboard.
        setFocusProxy(field);
        // textEdited comes from typing and not from setText(), so filling the field from the
        // payload neither saves nor turns a preview into a lasting tab.
        connect(field, &QLineEdit::textEdited, this, [this](const QString &text) {
            savePayload(SQLPayload { text });
            promoteFromPreview();
        });
    }

    using TabViewController::setExecuting;
    void didAppear() override { note("appear"); }
    void willDisappear() override { note("disappear"); }
    void stopExecution() override { note("stop"); }
    bool holdsUncommittedWork() const override { return hasEdits; }
    // Terminals and notebooks stay alive behind another connection's tabs. For other kinds the
    // base class decides, which the tests rely on for a tab with edits or an export.
    bool outlivesConnectionSwitch() const override
    {
        return kind().type() == TabKind::Type::terminal || kind().type() == TabKind::Type::notebook
            || TabViewController::outlivesConnectionSwitch();
    }

    QLineEdit *field;
    bool hasEdits = false;

private:
    // Gives entries such as "appear Untitled" or "stop a". The list belongs to the fixture and is
    // shared by its tabs, so it keeps the order between them.
    void note(const QString &step) { m_steps.append(step + ' ' + kind().defaultTitle()); }

    QStringList &m_steps;
};

TabKind table(const QString &name) { return TabKind::table({ "public", name }); }

// deleteLater() takes effect when control returns to the event loop, which a test body does not do
// by itself. Without this a QPointer would still be set and findChildren() would still list what
// has been closed.
void deletePendingObjects() { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); }

class TabContent : public testing::Test {
protected:
    // Without margins and spacing the bar fills the full 800 pixels, on which the cell widths
    // checked below depend. Visibility and focus mean something once the window is exposed, hence
    // the wait.
    TabContent()
    {
        auto *column = new QVBoxLayout(&window);
        column->setContentsMargins({});
        column->setSpacing(0);
        column->addWidget(bar);
        column->addWidget(container);
        window.resize(800, 360);
        window.show();
        EXPECT_TRUE(QTest::qWaitForWindowExposed(&window, 60'000));
    }

    // The cast holds because the container's factory makes nothing but StandInTabs. The QPointer
    // turns null when the tab is deleted, which is how tests see that it has gone.
    QPointer<StandInTab> current() const { return static_cast<StandInTab *>(container->currentChild()); }

    // Returns what is in front afterwards. If a question holds up the opening, that is not the tab
    // that was asked for.
    QPointer<StandInTab> open(const TabKind &kind, bool preview = false)
    {
        tabs.openTab(kind, preview);
        return current();
    }

    QPointer<StandInTab> openWithEdits(const TabKind &kind, bool preview = false)
    {
        open(kind, preview)->hasEdits = true;
        return current();
    }

    /// From left to right.
    QList<TabCellView *> cells() const
    {
        // Cells of closed tabs would otherwise still be counted. Sorting is needed as
        // findChildren() does not go by position.
        deletePendingObjects();
        auto cells = bar->findChildren<TabCellView *>();
        std::ranges::sort(cells, {}, &QWidget::x);
        return cells;
    }

    QString titles() const
    {
        QStringList titles;
        for (const TabCellView *cell : cells())
            titles.append(cell->accessibleName());
        return titles.join(' ');
    }

    // Leaves out sheets that are closed but not yet deleted.
    QList<Sheet *> questions() const
    {
        auto sheets = window.findChildren<Sheet *>();
        sheets.removeIf([](const Sheet *sheet) { return sheet->isHidden(); });
        return sheets;
    }

    static void press(const QWidget *view, const QString &title)
    {
        const auto buttons = view->findChildren<QPushButton *>();
        const auto button = std::ranges::find(buttons, title, &QPushButton::text);
        ASSERT_NE(button, buttons.end()) << title;
        (*button)->click();
    }

    // Waiting for exactly one question also proves that they come one after another and not in a
    // pile. The events processed at the end let the asker go on, so that its next question can
    // come up.
    void answer(const QString &title)
    {
        ASSERT_TRUE(eventually([this] { return questions().size() == 1; }));
        const QPointer<Sheet> sheet = questions().first();
        press(sheet, title);
        ASSERT_TRUE(eventually([&] { return !sheet; }));
        QCoreApplication::processEvents();
    }

    QCoro::Task<bool> mayQuitNow()
    {
        // The questions are handed over as a function and not as a list, so they can be gathered
        // again after an answer; work that was begun meanwhile is then asked about too.
        return agreeToAll(container, alwaysSo, [this] { return container->quitQuestions(); }, {});
    }

    /// Gives the folder of the file.
    static QString startExport(StandInTab *tab)
    {
        auto *grid = new DataGridViewController(tab);
        // The result has no end, so neither has the export: it runs until something stops it, and
        // no test has to race against its completion.
        grid->showResult(endlessResult(), {});
        grid->showExportPanel();
        auto *panel = qobject_cast<QFileDialog *>(waitForSheet());
        const QString folder = TestRun::makeFolder();
        panel->setDirectory(folder);
        // The title is the button's raw text, with the ampersand that marks its mnemonic.
        clickButton(panel, "&Save");
        EXPECT_TRUE(eventually([tab] { return tab->isExporting(); }));
        return folder;
    }

    const QUuid shop = QUuid::createUuid();
    const QUuid billing = QUuid::createUuid();
    QStringList steps;
    TabsCoordinator tabs;
    // The layout gives bar and container to the window, which deletes them. It is declared after
    // tabs and steps because its children refer to both, and so it is destroyed before them.
    QWidget window;
    TabBarView *bar = new TabBarView(tabs);
    TabContentContainer *container
        = new TabContentContainer(tabs, [this](const TabModel &tab) { return new StandInTab(tab, tabs, steps); });
};

}

TEST_F(TabContent, OffersTheDemoAndANewConnectionWhileThereIsNoTab)
{
    notifications().observe(brindleExploreDemoRequested, &window, [this] { steps.append("demo"); });
    notifications().observe(brindleAddConnectionRequested, &window, [this] { steps.append("add"); });
    const auto *emptyState = container->findChild<EmptyStateView *>();
    savePictures(&window, "tabs-none");
    press(emptyState, "Explore Demo");
    press(emptyState, "Add Connection");
    EXPECT_EQ(steps.join(' '), "demo add");

    tabs.activateConnection(shop);
    const auto last = current();
    EXPECT_FALSE(emptyState->isVisible());
    // Closing the last tab brings the empty state back, and the tab's widget is deleted and not
    // just hidden.
    tabs.closeActiveTab();
    deletePendingObjects();
    EXPECT_TRUE(emptyState->isVisible());
    EXPECT_FALSE(last);
}

TEST_F(TabContent, KeepsContentBehindOtherTabsAndRenewsAReplacedPreview)
{
    tabs.activateConnection(shop);
    const auto editor = current();
    const auto replaced = open(table("a"), true);
    EXPECT_FALSE(editor->isVisible());
    open(table("b"), true);
    // The replaced preview still exists until the deferred deletions run. What is typed into it
    // now must neither be saved in the tab that took its place nor make that one permanent.
    QTest::keyClicks(replaced->field, "too late");
    EXPECT_TRUE(tabs.activeTab()->isPreview);
    EXPECT_TRUE(tabs.activeTab()->payload == TabPayload(TablePayload {}));

    // Typing makes b a lasting tab. The steps below show that each tab disappears once before the
    // next appears, and that the first one comes back as the same widget.
    QTest::keyClicks(current()->field, "x");
    EXPECT_FALSE(tabs.activeTab()->isPreview);
    tabs.activateTabAtIndex(0);
    deletePendingObjects();
    EXPECT_EQ(current(), editor);
    EXPECT_TRUE(editor->isVisible());
    EXPECT_EQ(window.focusWidget(), editor->field);
    EXPECT_FALSE(replaced);
    EXPECT_EQ(steps.join(", "),
              "appear Untitled, disappear Untitled, appear a, disappear a, appear b, disappear b, appear Untitled");
}

TEST_F(TabContent, SwitchingConnectionsLosesNoWork)
{
    tabs.activateConnection(shop);
    const auto editor = current();
    QTest::keyClicks(editor->field, "select 1");
    // These are kept alive through the switch because a payload could not bring back a shell, a
    // notebook's session or pending edits. The plain editor is deleted and made anew from its
    // saved text.
    const QList lasting { open(TabKind::terminal(QUuid::createUuid())), open(TabKind::notebook(QUuid::createUuid())),
                          openWithEdits(table("orders")) };

    tabs.activateConnection(billing);
    deletePendingObjects();
    EXPECT_FALSE(editor);
    EXPECT_EQ(titles(), "Untitled");

    tabs.activateConnection(shop);
    for (int index = 0; index < lasting.size(); ++index) {
        // One further on, as the untitled editor has the first place.
        tabs.activateTabAtIndex(index + 1);
        EXPECT_EQ(current(), lasting.at(index));
    }
    tabs.activateTabAtIndex(0);
    EXPECT_EQ(current()->field->text(), "select 1");

    tabs.activateConnection(billing);
    // What was kept for shop goes with it, which leaves billing's one untitled tab.
    tabs.forgetConnection(shop);
    deletePendingObjects();
    EXPECT_EQ(container->findChildren<TabViewController *>().size(), 1);
}

// Adds a field outside the tabs, so that a test can tell whether a change of connection takes the
// keyboard from somebody who writes elsewhere. The window has to be active, as the keys go to the
// focused widget.
class ChangingConnections : public TabContent {
protected:
    ChangingConnections()
    {
        window.layout()->addWidget(beside);
        beside->show();
        showAndActivate(&window, 800, 360);
    }

    static void type() { QTest::keyClicks(QApplication::focusWidget(), "x"); }

    // Plays a connection being opened while something else happens. The cause is remembered before
    // meanwhile() and resumed for the second notification, so that this one counts as following
    // from the request and not from what was typed in between. The name is "Shop" whatever the id.
    void connectTo(
        const QUuid &id, const std::function<void()> &meanwhile = [] { }, ConnectOrigin origin = ConnectOrigin::window)
    {
        notifications().post(brindleConnecting, { {}, origin, id });
        const Cause cause = Cause::current();
        meanwhile();
        const Cause::Resumption resumption(cause);
        notifications().post(brindleConnected, { { .id = id, .name = "Shop" } });
        deletePendingObjects();
    }

    bool comesUp(const QUuid &id)
    {
        return eventually([&] { return tabs.activeConnectionId() == id; });
    }

    QLineEdit *beside = new QLineEdit;
};

TEST_F(ChangingConnections, WhatIsTypedMeanwhileStaysTogetherUntilAPause)
{
    connectTo(shop);
    // Alt on its own is no typing, so it does not hold back the new tabs.
    connectTo(billing, [] { QTest::keyClick(QApplication::focusWidget(), Qt::Key_Alt); });
    type();
    ASSERT_EQ(tabs.activeConnectionId(), billing) << "who waits goes on at once, also after a look at another window";

    const auto before = current();
    // The field has one x already. One more comes while connecting and one right after it, and all
    // three stay in the old tab; the new tabs come up when the typing pauses.
    connectTo(shop, type);
    type();
    EXPECT_EQ(before->field->text(), "xxx");
    EXPECT_TRUE(window.findChild<ToastView *>()->accessibleName().startsWith("“Shop” is open now"));
    EXPECT_TRUE(comesUp(shop));
    type();
    EXPECT_EQ(current()->field->text(), "x");

    // Typing holds back billing's tabs once more, but opening a tab is a clear wish and ends the
    // wait at once.
    connectTo(billing, type);
    tabs.openTab(table("orders"));
    EXPECT_EQ(tabs.activeConnectionId(), billing) << "a tab is opened there, and not on the connection before";
    EXPECT_TRUE(current()->field->hasFocus());

    // Typed beside the tabs, the keys do not depend on which tabs show. So shop comes up while the
    // field keeps the focus and gets the third x.
    connectTo(shop, [this] {
        beside->setFocus();
        type();
    });
    type();
    EXPECT_TRUE(comesUp(shop));
    type();
    EXPECT_EQ(beside->text(), "xxx") << "who has turned elsewhere goes on there";
}

TEST_F(ChangingConnections, NoKeyRunsAQueryOnAnotherConnectionThanTheChosenOne)
{
    QAction *run = commandAction(Command::executeQuery);
    window.addAction(run);
    int runs = 0;
    // Counts what gets through to the command. A key that is held back leaves the number as it
    // was, so the test follows it step by step.
    handleCommand(&window, Command::executeQuery, [&runs] { ++runs; });
    const auto press = [] { QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return, Qt::ControlModifier); };

    connectTo(billing);
    connectTo(shop);
    press();
    EXPECT_EQ(runs, 1) << "who has waited for a tab runs it";

    // The id is the same, but the key was pressed before the new session stood. It is dropped and
    // not kept for later, and the next one counts.
    connectTo(shop, press);
    EXPECT_EQ(runs, 1) << "the new session may lead elsewhere than the one before";
    press();
    EXPECT_EQ(runs, 2);

    connectTo(billing, [&] {
        press();
        EXPECT_EQ(runs, 2) << "the key was meant for the connection that still opens";
        type();
    });
    ASSERT_TRUE(comesUp(billing));
    press();
    EXPECT_EQ(runs, 2) << "the key was meant for the tab before";
    // Presses until one key is let through and stops right there, so runs is exactly 3 afterwards.
    EXPECT_TRUE(eventually([&] {
        press();
        return runs == 3;
    }));

    connectTo(shop, type);
    // Typing has kept billing's tabs in view although shop is connected. Asking for billing now
    // changes nothing on the screen, yet the tab that is opened belongs to shop, so a key meant
    // for billing must not run there.
    notifications().post(brindleConnecting, { "Billing", ConnectOrigin::window, billing });
    tabs.openTab(table("orders"));
    press();
    EXPECT_EQ(runs, 3) << "who went back at once, while the tabs of billing still showed, now has those of shop";
    connectTo(billing);

    QuestionBar bar(beside);
    QDialog message;
    notifications().post(brindleConnecting, { "Shop", ConnectOrigin::window, shop });
    notifications().post(brindleConnectionFailed, {});
    // The failure is told in a notice that comes up without being asked for. The first key after
    // it is taken as typed without having read it, and the second one runs.
    bar.add({ .sheet = &message, .isNotice = true });
    press();
    EXPECT_EQ(runs, 3) << "who has typed over the message does not know of it";
    press();
    EXPECT_EQ(runs, 4);
    window.removeAction(run);
}

TEST_F(ChangingConnections, AnotherProgramTakesTheKeyboardFromNobody)
{
    connectTo(shop);
    const auto before = current();
    type();
    int turns = 0;
    QObject::connect(container, &TabContentContainer::turnedToTab, [&turns] { ++turns; });
    // The origin is what matters in this test: a connection asked for from outside must not move
    // the focus or the tabs under somebody's hands.
    const auto connectFromOutside = [this](const QUuid &id) { connectTo(id, [] { }, ConnectOrigin::outside); };
    connectFromOutside(billing);
    bool hasPaused = false;
    // Lets a second pass with the event loop running. A pause brings up tabs that were asked for
    // in the window, but not these: the second x still lands in the old tab.
    QTimer::singleShot(std::chrono::seconds(1), &window, [&hasPaused] { hasPaused = true; });
    ASSERT_TRUE(eventually([&hasPaused] { return hasPaused; }));
    type();
    EXPECT_EQ(before->field->text(), "xx");
    // Once the keyboard is out of the tab nothing is taken from anybody, and billing may come up.
    beside->setFocus();
    type();
    EXPECT_TRUE(comesUp(billing));
    EXPECT_TRUE(beside->hasFocus());
    EXPECT_EQ(turns, 0) << "a click on Run may still be meant for the tab before";

    // A form that is open over the old tab has to outlive the change of tabs and keep its keys,
    // one typed before it and one after. When it closes, the focus returns to the field beside,
    // where it was before.
    const QPointer form = new Sheet("Value", current());
    auto *value = new QLineEdit;
    form->content()->addWidget(value);
    form->open();
    type();
    connectFromOutside(shop);
    EXPECT_TRUE(comesUp(shop));
    type();
    ASSERT_TRUE(form);
    EXPECT_EQ(value->text(), "xx");
    form->accept();
    EXPECT_TRUE(beside->hasFocus());
}

TEST_F(ChangingConnections, WhoHasAskedFromAnotherProgramSeesTheTabsAtOnce)
{
    connectTo(shop);
    type();
    // Renewing the cause stands for an answer that was given in this window while connecting,
    // which makes up for the origin outside.
    connectTo(billing, [] { Cause::current().renew(); }, ConnectOrigin::outside);
    EXPECT_EQ(tabs.activeConnectionId(), billing) << "they have answered here what was asked first";
    type();
    // A hidden window has no keyboard to lose, so nothing needs to wait.
    window.hide(); // as under a terminal
    connectTo(shop, [] { }, ConnectOrigin::outside);
    EXPECT_EQ(tabs.activeConnectionId(), shop);
}

TEST_F(ChangingConnections, TheFirstTabTakesTheKeyboardFromAButton)
{
    auto *button = new QPushButton("New tab");
    window.layout()->addWidget(button);
    button->show();
    button->setFocus();
    // There is no tab yet to hold the keyboard, and a button is not typed into, so the first tab
    // may take the focus. The x that came while connecting is lost on the button and the field has
    // just the later one.
    connectTo(shop, type);
    EXPECT_TRUE(comesUp(shop));
    type();
    EXPECT_EQ(current()->field->text(), "x");
}

TEST_F(TabContent, TheVisibleTabAppearsAgainWhenItsOwnConnectionIsEstablished)
{
    tabs.activateConnection(shop);
    steps.clear();
    notifications().post(brindleConnected, { { .id = shop } });
    // Takes the steps out while comparing them, so the next comparison sees only what the second
    // notification brings.
    EXPECT_EQ(std::exchange(steps, {}).join(", "), "appear Untitled");
    notifications().post(brindleConnected, { { .id = billing } });
    EXPECT_EQ(steps.join(", "), "disappear Untitled, appear Untitled") << "the one before loads nothing from there";
}

TEST_F(TabContent, ReportsWhetherTheVisibleTabExecutesAndStopsOneThatGoes)
{
    bool showsStop = false;
    QObject::connect(container, &TabContentContainer::executingChanged, [&](bool running) { showsStop = running; });
    tabs.activateConnection(shop);
    const auto hidden = current();
    hidden->setExecuting(true);
    EXPECT_TRUE(showsStop);
    const auto visible = open(table("a"));
    EXPECT_FALSE(showsStop);
    visible->setExecuting(true);
    // The hidden tab ends while the visible one still runs. Its signal must not switch off the
    // stop button that now belongs to the other.
    hidden->setExecuting(false);
    EXPECT_TRUE(showsStop);

    tabs.closeActiveTab();
    EXPECT_FALSE(showsStop);
    EXPECT_TRUE(steps.contains("stop a"));
}

TEST_F(TabContent, EveryWayOfLosingEditsAsksFirst)
{
    // Both ways are hard to see coming: closing a tab in the background, and opening a preview
    // that would replace an edited one.
    const struct {
        std::function<void()> request;
        const char *titlesAfterDiscarding;
    } cases[] = {
        { [this] { tabs.closeTab(tabs.activeTabSet()->tabs.at(1).id); }, "Untitled" },
        { [this] { tabs.openTab(table("other"), true); }, "Untitled other" },
    };
    for (const auto &[request, titlesAfterDiscarding] : cases) {
        // A new id in each round gives a fresh set of tabs, so the titles start again from
        // "Untitled".
        tabs.activateConnection(QUuid::createUuid());
        const auto edited = openWithEdits(table("orders"), true);
        tabs.activateTabAtIndex(0);

        request();
        request(); // asks no second time
        // The edited tab was in the background and has been brought to the front, so that the
        // question stands over what it is about.
        EXPECT_EQ(current(), edited);
        savePicture(&window, "tabs-question");
        answer("Cancel");
        EXPECT_EQ(titles(), "Untitled orders");

        request();
        answer("Discard");
        EXPECT_TRUE(eventually([&] { return !edited; }));
        EXPECT_EQ(titles(), titlesAfterDiscarding);
    }
}

TEST_F(TabContent, QuittingAsksAboutTheEditsOfEveryConnection)
{
    tabs.activateConnection(shop);
    EXPECT_TRUE(wait(mayQuitNow()));
    const auto first = openWithEdits(table("orders"));
    tabs.activateConnection(billing);
    const auto second = openWithEdits(table("invoices"));

    for (const QString secondAnswer : { "Cancel", "Discard" }) {
        auto mayQuit = mayQuitNow();
        answer("Discard");
        answer(secondAnswer);
        EXPECT_EQ(wait(std::move(mayQuit)), secondAnswer == "Discard");
        // A Discard answers the question but discards nothing itself. As long as the quit is not
        // carried out, the edits of both connections are still there.
        EXPECT_TRUE(first && second);
    }

    auto mayQuit = mayQuitNow();
    answer("Discard");
    // Added after the first answer, this tab leads to a third question, whose Cancel stops the
    // quit although the two before were answered with Discard.
    openWithEdits(table("added"));
    answer("Discard");
    answer("Cancel");
    EXPECT_FALSE(wait(std::move(mayQuit))) << "the work that was begun since is asked about too";
}

TEST_F(TabContent, AQuestionThatHasWaitedStandsAgainOverWhatItSpeaksOf)
{
    auto *place = new QWidget;
    place->setMinimumHeight(28);
    window.layout()->addWidget(place);
    new QuestionBar(place);
    showAndActivate(&window, 800, 360);
    tabs.activateConnection(shop);
    const auto other = openWithEdits(table("orders"));
    // Has the same title as the other tab, so the user can tell which orders the question means
    // only by the tab that lies under it.
    const auto asking = openWithEdits(TabKind::table({ "archive", "orders" }));
    // Typing on while a question is in front sends it into the bar to wait, so that the key does
    // not answer it.
    const auto typeOn = [this] {
        ASSERT_TRUE(eventually([] { return frontSheet(); }));
        QTest::keyClick(window.windowHandle(), Qt::Key_A);
        ASSERT_TRUE(eventually([] { return waitingQuestion(); }));
    };
    const auto ask = [&asking] { return confirmDestructive(asking, "Discard the changes?", {}, "Discard", alwaysSo); };

    for (const bool isClosing : { true, false }) {
        tabs.activateTab(asking->tabId());
        // Asks in both ways, by closing the tab and by a confirmation of the tab's own content, as
        // the two have to behave alike.
        isClosing ? tabs.closeActiveTab() : void(ask());
        typeOn();
        tabs.activateTab(other->tabId());
        clickButton(waitForSheet(), "Cancel");
        EXPECT_EQ(current(), asking) << isClosing;
    }

    const QFuture<bool> answer = ask();
    typeOn();
    tabs.activateConnection(billing);
    // With billing's tabs in front, the question cannot stand over its own tab. It has to end as a
    // no, whether it goes by itself or when it is to be shown.
    EXPECT_TRUE(eventually([&answer] {
        if (waitingQuestion())
            findButton(waitingQuestion(), "Show…")->click();
        return answer.isFinished();
    })) << "over another connection's tab it would speak of that";
    EXPECT_FALSE(answer.result());
}

TEST_F(TabContent, ARunningExportEndsOnlyAfterAYes)
{
    tabs.activateConnection(shop);
    const auto exporting = open(table("orders"));
    const QString folder = startExport(exporting);

    tabs.activateConnection(billing);
    deletePendingObjects();
    ASSERT_TRUE(exporting) << "a switch of connection leaves it alone";
    for (const QString given : { "Cancel", "Stop" }) {
        auto mayQuit = mayQuitNow();
        answer(given);
        EXPECT_EQ(wait(std::move(mayQuit)), given == "Stop");
        // A Stop agrees to the quit but does not carry it out, so the export goes on until the
        // program or the tab really closes.
        EXPECT_TRUE(exporting->isExporting());
    }

    tabs.activateConnection(shop);
    tabs.closeActiveTab();
    answer("Stop");
    EXPECT_TRUE(eventually([&] { return !exporting; }));
    // The export may still be at work on a pool thread after its tab is gone. The folder is looked
    // at when that is done, and no half-written file may be left in it.
    ASSERT_TRUE(QThreadPool::globalInstance()->waitForDone(60'000));
    EXPECT_TRUE(QDir(folder).isEmpty());
}

TEST_F(TabContent, AQuitEndsWhenTheContentThatItAsksAboutHasGone)
{
    for (const bool exports : { false, true }) {
        tabs.activateConnection(shop);
        const auto busy = exports ? open(table("orders")) : openWithEdits(table("orders"));
        if (exports)
            startExport(busy);
        auto mayQuit = mayQuitNow();
        ASSERT_TRUE(eventually([this] { return questions().size() == 1; }));
        // Takes away what kept the tab alive, so the switch deletes it together with the question
        // that stands over it. The quit has to end with a no and not wait for an answer that can
        // no longer come. Without an export there is no grid, and deleting null does nothing.
        busy->hasEdits = false;
        delete busy->findChild<DataGridViewController *>(); // and with it the export
        tabs.activateConnection(billing);
        EXPECT_FALSE(wait(std::move(mayQuit)));
        EXPECT_FALSE(busy);
    }
}

TEST_F(TabContent, TheBarOpensSelectsAndClosesByClicks)
{
    tabs.activateConnection(shop);
    open(table("customers_with_a_very_long_name"));
    open(table("orders"), true);
    bar->findChild<QToolButton *>("newTab")->click();
    // The new tab does not replace the preview of orders, but is added behind it.
    EXPECT_EQ(titles(), "Untitled customers_with_a_very_long_name orders Untitled");
    // Four cells of 180 take 720 of the 800 pixels, so they have their full width even with a long
    // name.
    EXPECT_EQ(cells().first()->width(), 180);

    const auto closeButton = [this](int index) { return cells().at(index)->findChild<QToolButton *>(); };
    QTest::mouseClick(cells().at(1), Qt::LeftButton);
    EXPECT_TRUE(current()->kind() == table("customers_with_a_very_long_name"));
    EXPECT_TRUE(closeButton(1)->isVisible());
    // The pointer passes over one cell on its way to the next, so the first must hide its button
    // again. Then just the active cell and the one under the pointer show theirs.
    for (const int index : { 2, 3 })
        QTest::mouseMove(window.windowHandle(), cells().at(index)->mapTo(&window, QPoint(40, 10)));
    EXPECT_FALSE(closeButton(2)->isVisible());
    EXPECT_TRUE(closeButton(3)->isVisible());
    savePictures(&window, "tabs-few");

    QTest::mouseClick(closeButton(3), Qt::LeftButton);
    EXPECT_EQ(titles(), "Untitled customers_with_a_very_long_name orders");
    QTest::mouseClick(cells().at(1), Qt::MiddleButton);
    EXPECT_EQ(titles(), "Untitled orders");
}

TEST_F(TabContent, AToolTipTellsTabsOfOneNameApart)
{
    const auto toolTip = [this](int index) {
        TabCellView *cell = cells().at(index);
        // The text is read after the event has been sent, as the cell may put its tool tip
        // together only when one is asked for.
        QHelpEvent hover(QEvent::ToolTip, cell->rect().center(), cell->mapToGlobal(cell->rect().center()));
        QCoreApplication::sendEvent(cell, &hover);
        return cell->toolTip();
    };
    tabs.activateConnection(shop);
    open(table("orders"));
    EXPECT_EQ(toolTip(0), "Untitled");
    EXPECT_EQ(toolTip(1), "public.orders");
    // The tip of an SQL tab is its text without the line breaks around it, and its title while the
    // text is empty.
    tabs.updatePayload(tabs.activeTabSet()->tabs.first().id, SQLPayload { "\nselect 1\n" });
    EXPECT_EQ(toolTip(0), "select 1");
}

TEST_F(TabContent, TheBarScrollsThroughManyTabsAndRevealsTheActiveOne)
{
    tabs.activateConnection(shop);
    for (int number = 1; number < 200; ++number)
        open(table(QString("table_%1").arg(number)));
    // With 200 tabs the cells are 120 wide. The full width has to be visible, so a cell that is
    // cut off at the edge does not count.
    const auto isInSight
        = [this](int index) { return cells().at(index)->visibleRegion().boundingRect().width() == 120; };
    EXPECT_TRUE(isInSight(199));

    tabs.activateTabAtIndex(100);
    EXPECT_TRUE(isInSight(100));
    EXPECT_FALSE(isInSight(199));
    savePictures(&window, "tabs-many");

    // Five hundred notches go far beyond the start, so this also checks that the scrolling stops
    // there, with the first cell at the bar's corner.
    QWheelEvent wheel({}, {}, {}, { 0, 120 * 500 }, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(bar, &wheel);
    EXPECT_EQ(cells().first()->mapTo(bar, QPoint()), QPoint());
    // The next cell has to move up into the gap and be whole, without the bar losing its place at
    // the start.
    tabs.closeTab(tabs.activeTabSet()->tabs.first().id);
    EXPECT_TRUE(isInSight(0));
}
