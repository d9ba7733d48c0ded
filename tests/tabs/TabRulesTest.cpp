/*
 * Runs tabs through short scripts of steps and compares the outcome with a one-line picture of the
 * tab strip. perform turns the words of a script into calls on a TabsCoordinator or TabRouter, and
 * describe draws the active set afterwards. Names become identifiers through a fixed hash, so the
 * same word in two steps means the same connection, notebook or session. The remaining tests cover
 * the close guard, the memory of closed tabs and the notifications about filters.
 */
#include "model/NotificationNames.h"
#include "support/Testing.h"
#include "tabs/TabRouter.h"
#include "tabs/TabsCoordinator.h"

namespace {

// A version 5 UUID is computed from the name, so "connect A" later in a script returns to the same
// connection.
QUuid idNamed(const QString &name) { return QUuid::createUuidV5({}, name); }

/// "sql", "erd", "terminal", "notebook:N", "collection:N"; everything else is a table, "schema.name" or "name".
TabKind kindNamed(const QString &name)
{
    const QString target = name.section(':', 1);
    const QMap<QString, TabKind> kinds { { "sql", TabKind::sql() },
                                         { "erd", TabKind::erd() },
                                         { "terminal", TabKind::terminal(idNamed(target)) },
                                         { "notebook", TabKind::notebook(idNamed(target)) },
                                         { "collection", TabKind::collection({ "shop", target }) } };
    // Without a colon the whole name is looked up, and what the map lacks becomes a table.
    // Counting sections from the right splits "x.a" into schema "x" and table "a", while plain "a"
    // gets an empty schema.
    return kinds.value(name.section(':', 0, 0), TabKind::table({ name.section('.', -2, -2), name.section('.', -1) }));
}

/// The titles: the [active] one, a ~preview.
QString describe(const TabSet *set)
{
    QStringList titles;
    // A missing set and a set without tabs both give an empty string, so an expected "" does not
    // tell them apart.
    for (const TabModel &tab : set ? set->tabs : QList<TabModel>()) {
        const QString title = (tab.isPreview ? "~" : "") + tab.title;
        titles.append(tab.id == set->activeTabId ? '[' + title + ']' : title);
    }
    return titles.join(' ');
}

/// Does steps like "connect A, open users, close 0"; a number is the position of a tab.
void perform(TabsCoordinator &tabs, const QString &steps)
{
    for (const QString &step : steps.split(", ")) {
        // Everything after the first space; empty for steps without an argument, such as "next".
        const QString argument = step.section(' ', 1);
        // Looked up only when a numbered "close" runs, since it needs an active set and a tab at
        // that position.
        const auto tabId = [&] { return tabs.activeTabSet()->tabs.at(argument.toInt()).id; };
        // Built anew for each step because the actions capture that step's argument. "close"
        // without a number takes a different path through the coordinator than "close 0", so both
        // are covered.
        const std::map<QString, std::function<void()>> actions {
            { "connect", [&] { tabs.activateConnection(idNamed(argument)); } },
            { "forget", [&] { tabs.forgetConnection(idNamed(argument)); } },
            { "open", [&] { tabs.openTab(kindNamed(argument)); } },
            { "preview", [&] { tabs.openTab(kindNamed(argument), true); } },
            { "promote", [&] { tabs.promoteActivePreviewTab(); } },
            { "select", [&] { tabs.activateTabAtIndex(argument.toInt()); } },
            { "next", [&] { TabRouter(tabs).selectNextTab(); } },
            { "previous", [&] { TabRouter(tabs).selectPreviousTab(); } },
            { "close", [&] { argument.isEmpty() ? tabs.closeActiveTab() : tabs.closeTab(tabId()); } },
            { "detach", [&] { tabs.closeTerminalTab(kindNamed(argument)); } },
        };
        // A misspelled step throws here instead of being passed over silently.
        actions.at(step.section(' ', 0, 0))();
    }
}

// Answers without waiting for anything, so the refusal is settled before perform goes on to its
// next step.
QCoro::Task<bool> refuse(QUuid) { co_return false; }

}

TEST(TabRules, HoldForOpeningPreviewingSwitchingAndClosing)
{
    // Each script runs after "connect A", which opens an "Untitled" editor, so position 0 is that
    // editor and the first opened tab is 1. For "preview a, open b, preview c" the strip grows to
    // "Untitled ~a [b]"; then c takes the place of a and becomes active, giving "Untitled [~c] b".
    // With "select 0, previous, previous" and three tabs, the selection goes from 0 round to 2 and
    // then to 1.
    const struct {
        const char *rule;
        const char *steps;
        const char *tabs;
    } cases[] = {
        { "editors and terminals are never merged", "open sql, open terminal:1, open terminal:1",
          "Untitled Untitled Terminal [Terminal]" },
        { "a table opens once", "open a, open b, open a", "Untitled [a] b" },
        { "another schema is another table", "open x.a, open y.a", "Untitled a [a]" },
        { "a collection opens once", "open collection:a, open a, open collection:a", "Untitled [a] a" },
        { "a notebook opens once", "open notebook:1, open notebook:2, open notebook:1",
          "Untitled [Notebook] Notebook" },
        { "a diagram opens once and stays a preview", "preview erd, open a, open erd", "Untitled [~ERD] a" },
        { "a preview replaces the preview in place", "preview a, open b, preview c", "Untitled [~c] b" },
        { "also one of another kind", "preview a, preview sql", "Untitled [~Untitled]" },
        { "opening a previewed table keeps it", "preview a, open a, preview b", "Untitled a [~b]" },
        { "previewing it again does not", "preview a, select 0, preview a", "Untitled [~a]" },
        { "previewing an open table leaves the preview", "open a, preview b, preview a", "Untitled [a] ~b" },
        { "a promoted preview stays", "preview a, promote, preview b", "Untitled a [~b]" },
        { "closing hands over to the right", "open a, open b, select 1, close", "Untitled [b]" },
        { "or else to the left", "open a, open b, close", "Untitled [a]" },
        { "closing another tab keeps the active one", "open a, open b, close 0", "a [b]" },
        { "the last tab can go", "close, close, next, promote", "" },
        { "a closed table opens anew at the end", "open a, open b, close 1, open a", "Untitled b [a]" },
        { "a terminal closes by its session",
          "open terminal:1, open a, detach terminal:2, open terminal:2, detach terminal:1", "Untitled a [Terminal]" },
        { "a position without a tab", "open a, select 8, select -1", "Untitled [a]" },
        { "next wraps round", "open a, open b, next", "[Untitled] a b" },
        { "previous wraps round", "open a, open b, select 0, previous, previous", "Untitled [a] b" },
        { "a new connection gets one editor", "open a, connect B", "[Untitled]" },
        { "coming back adds nothing", "open a, preview b, select 1, connect B, open c, connect A", "Untitled [a] ~b" },
        { "not even to an emptied set", "close, connect B, connect A", "" },
        { "a forgotten connection starts afresh", "open a, forget A, connect A", "[Untitled]" },
        { "forgetting another one changes nothing", "connect B, open a, forget A", "Untitled [a]" },
        { "nothing opens without a connection", "forget A, open a, close, previous", "" },
    };
    for (const auto &[rule, steps, expected] : cases) {
        // A new coordinator for each case keeps tabs of one script out of the next.
        TabsCoordinator tabs;
        perform(tabs, QString("connect A, ") + steps);
        EXPECT_EQ(describe(tabs.activeTabSet()), expected) << rule;
    }
}

TEST(TabRules, NoTabGoesAgainstTheGuard)
{
    // Previewing b would push out the preview of a, so the guard is asked there as well as for the
    // two ways of closing. The first preview goes through despite the guard because it replaces
    // nothing.
    for (const char *step : { "close", "close 0", "preview b" }) {
        TabsCoordinator tabs;
        tabs.setCloseGuard(refuse);
        perform(tabs, QString("connect A, preview a, ") + step);
        EXPECT_EQ(describe(tabs.activeTabSet()), "Untitled [~a]") << step;
    }
}

TEST(TabRules, RemembersTheLastTenClosedTabs)
{
    TabSet set;
    QList<QUuid> closed;
    // Eleven closings are one more than the set remembers, so the first identifier must drop out.
    // The others stay in the order of closing, oldest first.
    for (int count = 0; count < 11; ++count) {
        set.open({});
        closed.append(*set.activeTabId);
        set.close(closed.last());
    }
    // An identifier that belongs to no tab must not enter the memory and push out a real one.
    set.close(idNamed("no tab"));
    EXPECT_EQ(set.closedRecently, closed.last(10));
}

TEST(TabRules, AFilterReachesNewAndOpenTables)
{
    TabsCoordinator tabs;
    perform(tabs, "connect A");
    QStringList heard;
    // Observing starts after "connect A", so the changes made by connecting are not in the list.
    notifications().observe(brindleTabsDidChange, &tabs, [&] { heard.append("changed"); });
    notifications().observe(brindleApplyInitialFilter, &tabs, [&](const InitialFilterRequest &request) {
        // Looks the tab up while the request is being delivered, so it must already be in the
        // registry by then.
        heard.append(tabs.registry().tab(request.tabId)->title + ": " + request.filter);
    });
    // Reads the active tab anew at each call and throws if that tab is not a table.
    const auto pendingFilter = [&] { return std::get<TablePayload>(tabs.activeTab()->payload).initialFilter; };

    tabs.openTab(kindNamed("a"), false, "id = 1");
    EXPECT_EQ(pendingFilter(), "id = 1");
    tabs.openTab(kindNamed("a"), false, "id = 2");
    EXPECT_EQ(pendingFilter(), "id = 2");
    // Opening the table again without a filter clears the one still pending instead of keeping it.
    tabs.openTab(kindNamed("a"));
    EXPECT_EQ(pendingFilter(), std::nullopt);
    tabs.updatePayload(tabs.activeTab()->id, TablePayload {});
    // A new tab carries its filter in the payload alone, so "id = 1" causes no request. The tab
    // already open has to be told, hence the single "a: id = 2".
    EXPECT_EQ(heard.join(", "), "changed, a: id = 2, changed, changed");
}
