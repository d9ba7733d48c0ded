/*
 * Walks the tree of accessible parts, as a screen reader would, in one view of the app after
 * another. mutePartsOf() collects controls that lack a name or a telling role, and namesOf() lists
 * the names of one role, with a star for what is selected or checked. The single test opens a
 * view, waits until it is there and then has the whole window, or a popup or dialog by itself,
 * examined. Views with empty cells get a milder check, because an empty cell has no name to give.
 */
#include "AppTest.h"
#include "inspectors/plan/QueryPlanViewController.h"
#include "settings/SettingsWindow.h"
#include "tablemode/UnifiedFooterView.h"
#include "ui/Commands.h"
#include "ui/controls/SegmentedPicker.h"

#include <QAccessible>
#include <QApplication>
#include <QDialog>

namespace {

/// What takes the keyboard or a press without saying its name or what it is.
QStringList mutePartsOf(QAccessibleInterface *part, const QString &path = {})
{
    const QAccessible::State state = part->state();
    // Leaves out everything inside the hidden part as well.
    if (state.invisible)
        return {};
    const QString name = part->text(QAccessible::Name);
    // Null for parts that are not widgets, such as the cells of a table; their own state then
    // tells whether they take the keyboard.
    const auto *widget = qobject_cast<const QWidget *>(part->object());
    QAccessibleActionInterface *actions = part->actionInterface();
    // A widget with a focus proxy hands the keyboard on, so the proxy is examined in its place.
    const bool takesKeyboard
        = widget ? widget->focusPolicy() & Qt::TabFocus && !widget->focusProxy() : bool(state.focusable);
    // What can be pressed counts even if the keyboard cannot reach it.
    const bool isControl
        = takesKeyboard || (actions && actions->actionNames().contains(QAccessibleActionInterface::pressAction()));
    // The class and name of each ancestor lead to the part, so a failed test shows where it is
    // although it has no name.
    const QString here
        = path + '/' + (part->object() ? part->object()->metaObject()->className() : "part") + ' ' + name;
    // Client is the role Qt gives to a plain widget, so it says as little as having none.
    const bool isMute = name.isEmpty() || part->role() == QAccessible::NoRole || part->role() == QAccessible::Client;
    QStringList found;
    if (isControl && isMute)
        found << here;
    // Looks at the first 50 children at most, which keeps long tables from taking too long. A mute
    // part does not end the search: its children are visited too.
    for (int index = 0; index < std::min(part->childCount(), 50); ++index) {
        if (QAccessibleInterface *child = part->child(index))
            found << mutePartsOf(child, here);
    }
    return found;
}

/// The names of the parts with this role.
QStringList namesOf(QAccessibleInterface *part, QAccessible::Role role)
{
    QStringList names;
    // The tab "fruit" is listed as "fruit*" while it is selected.
    if (part->role() == role)
        names << part->text(QAccessible::Name) + (part->state().selected || part->state().checked ? "*" : "");
    for (int index = 0; index < part->childCount(); ++index) {
        // Hidden children are skipped with all they contain. There is no limit here, so a wanted
        // name is found however far down it stands.
        if (QAccessibleInterface *child = part->child(index); child && !child->state().invisible)
            names << namesOf(child, role);
    }
    return names;
}

class ScreenReader : public AppTest {
protected:
    // Runs before each test, so the window is connected when the test begins.
    void SetUp() override
    {
        saveOrchard("Orchard");
        start();
        connectTo("Orchard");
    }

    // Qt owns what is returned, so callers must not delete it. The view must not be null, because
    // the result is used unchecked.
    static QAccessibleInterface *spoken(QWidget *view) { return QAccessible::queryAccessibleInterface(view); }
    void expectAllSpoken(const std::string &place, QWidget *view = nullptr)
    {
        // Without a view the main window is examined. Comparing with an empty list makes a failure
        // print the path of each mute part.
        EXPECT_EQ(mutePartsOf(spoken(view ? view : window)), QStringList()) << place;
    }
    /// For tables in which cells are empty.
    void expectViewsNamed(const std::string &place)
    {
        // Asks for names only from tables and text fields, not from the cells.
        for (const QAccessible::Role role : { QAccessible::Table, QAccessible::EditableText })
            EXPECT_FALSE(namesOf(spoken(window), role).contains("")) << place;
    }
};

}

TEST_F(ScreenReader, FindsANameAndARoleForEachControl)
{
    run("SELECT * FROM fruit");
    expectAllSpoken("query");
    EXPECT_THAT(namesOf(spoken(window), QAccessible::PageTab), testing::ElementsAre("Untitled*"));
    EXPECT_THAT(namesOf(spoken(window), QAccessible::PushButton),
                testing::IsSupersetOf<QString>({ "SQL", "ERD", "Drift", "Notebook" }));
    dispatchCommand(Command::toggleHistory);
    EXPECT_TRUE(eventually([this] { return namesOf(spoken(window), QAccessible::Cell).contains("success"); }));
    expectViewsNamed("history");
    // The same command closes the history again, so the next checks are made without it.
    dispatchCommand(Command::toggleHistory);
    dispatchCommand(Command::explain);
    EXPECT_TRUE(eventually([this] {
        const auto *plan = window->findChild<QueryPlanViewController *>();
        return plan && plan->isVisible();
    }));
    expectAllSpoken("query plan");

    doubleClick("fruit");
    // The rows arrive later than the tab, and the check is meant for a filled table.
    ASSERT_TRUE(eventually([this] { return grid()->model()->rowCount() == 3; }));
    expectAllSpoken("table");
    EXPECT_THAT(namesOf(spoken(window), QAccessible::PageTab), testing::ElementsAre("Untitled", "fruit*"));
    EXPECT_THAT(namesOf(spoken(window), QAccessible::RadioButton),
                testing::IsSupersetOf<QString>({ "Data*", "Structure" }));
    QAccessibleInterface *parts = spoken(window->findChild<UnifiedFooterView *>()->findChild<SegmentedPicker *>());
    // Goes from the last part to the first, so the footer ends on its first one. Each part is
    // pressed through its accessible action, as a screen reader would do it.
    for (int part = parts->childCount(); part-- > 0;) {
        parts->child(part)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
        expectViewsNamed(parts->child(part)->text(QAccessible::Name).toStdString());
    }

    for (const Command command : { Command::switchToERD, Command::openDrift, Command::switchToNotebook }) {
        dispatchCommand(command);
        QCoreApplication::processEvents();
        expectAllSpoken("tab " + std::to_string(int(command)));
        // Opening a tab must also put the keyboard somewhere that has a name, or a blind user
        // would not learn where they are.
        EXPECT_TRUE(
            eventually([] { return !spoken(QApplication::focusWidget())->text(QAccessible::Name).isEmpty(); }, 10'000))
            << QApplication::focusWidget()->metaObject()->className();
    }

    press("Ctrl+K");
    type("fruit");
    EXPECT_TRUE(eventually([this] {
        // The star shows that the hit is also selected, so the reader can announce it while the
        // keyboard stays in the search field.
        const QStringList rows = namesOf(spoken(window), QAccessible::ListItem);
        return rows.contains("fruit*");
    }));
    expectAllSpoken("palette");
    press("Escape");

    clickButton(window, "Choose connection");
    // The popup is handed over itself, since it is a window of its own.
    expectAllSpoken("connections", QApplication::activePopupWidget());
    QApplication::activePopupWidget()->close();

    dispatchCommand(Command::newConnection);
    expectAllSpoken("connection", waitForSheet());
    EXPECT_EQ(spoken(frontSheet())->text(QAccessible::Name), "New Connection");
    answer("Cancel");

    dispatchCommand(Command::settings);
    QWidget *settingsWindow = window->findChild<SettingsWindow *>();
    // One pane is shown at a time and hidden parts are skipped, so each has to be opened to be
    // examined.
    for (const char *pane : { "Editor", "AI", "Integrations", "Cloud Accounts", "General" }) {
        clickButton(settingsWindow, pane);
        expectAllSpoken(pane, settingsWindow);
    }
}
