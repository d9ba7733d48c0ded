/*
 * Checks that tabs survive being saved and loaded, including damaged files, failed writes and a
 * process killed halfway. Some tests hand ready-made registries to TabPersistence; others let a
 * TabPersistenceController save a live coordinator and then read the file. Both work on the
 * default path, with ".bak", ".tmp" and ".unreadable" files beside it. A test such as the one on
 * backups needs that place to be empty at its start.
 */
#include "platform/files/Files.h"
#include "platform/UUID.h"
#include "support/Testing.h"
#include "tabs/TabPersistenceController.h"
#include "tabs/TabsCoordinator.h"

#include <QDir>
#include <csignal>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

const QUuid connectionId("aaaaaaaa-0000-4000-8000-000000000001");

TabRegistry registryWithText(const QString &text)
{
    TabRegistry registry;
    registry.activate(connectionId);
    // The opened tab becomes the active one, which is where textSavedIn looks for the text.
    registry.sets[connectionId].open({ .connectionId = connectionId, .payload = SQLPayload { text } });
    return registry;
}

// Loads from disk at each call, so it sees what a restarted program would see. Gives no value when
// there is no active set, and throws if the active tab is not an SQL editor.
std::optional<QString> textSavedIn(const QString &path)
{
    const TabRegistry registry = TabPersistence(path).load();
    if (!registry.activeSet())
        return std::nullopt;
    return std::get<SQLPayload>(registry.activeSet()->activeTab()->payload).sqlText;
}

/// Does the work in a child process and kills that on entering or leaving a system call, after so many such steps.
/// False when the work was done before, or when tracing is forbidden.
bool killedAfterSteps(int steps, const std::function<void()> &work)
{
    const pid_t child = fork();
    if (child == 0) {
        if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0)
            _exit(1);
        // Halts the child before the work starts, so the parent counts from a known point and zero
        // steps means that nothing was done.
        raise(SIGSTOP);
        work();
        // Leaves at once, without running the exit handlers and static destructors copied from the
        // test program.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Each turn lets the child run to the next entry into or return from a system call, so one
    // call takes two steps. The loop ends early when the child has exited.
    for (; steps > 0 && WIFSTOPPED(status); --steps) {
        ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
        waitpid(child, &status, 0);
    }
    if (!WIFSTOPPED(status))
        return false;
    kill(child, SIGKILL);
    waitpid(child, &status, 0);
    return true;
}

class TabSaving : public testing::Test {
protected:
    // Replaces the whole payload, so the cursor and scroll position go back to their defaults.
    // Needs an active tab.
    void type(const QString &text) { tabs.updatePayload(tabs.activeTab()->id, SQLPayload { text }); }

    const QString path = TabPersistence::defaultFilePath();
    TabsCoordinator tabs;
};

}

TEST_F(TabSaving, BringsBackAllButPreviewsAndTerminals)
{
    const QUuid otherId = QUuid::createUuid();
    tabs.activateConnection(otherId);
    tabs.closeActiveTab();
    tabs.activateConnection(connectionId);
    type("select 1");
    tabs.openTab(TabKind::table({ "public", "users" }), false, "id = 1");
    tabs.activateTabAtIndex(0);
    // A copy of what should come back. The tabs opened below are an ORM export, a terminal and a
    // preview, and none of them may return. The save happens with the preview active, so loading
    // must fall back to the first tab that was kept.
    const TabRegistry lasting = tabs.registry();

    tabs.activateConnection(otherId);
    tabs.openTab(TabKind::terminal(QUuid::createUuid()));
    tabs.activateConnection(connectionId);
    tabs.openTab(TabKind::ormExport());
    tabs.openTab(TabKind::erd(), true);
    TabPersistenceController(tabs).saveNow();

    TabsCoordinator restarted;
    TabPersistenceController(restarted).restore();
    restarted.activateConnection(connectionId);
    EXPECT_TRUE(restarted.registry() == lasting);
}

TEST_F(TabSaving, RepairsWhatItCanOnLoading)
{
    const TabModel kept {};
    const TabModel dropped { .kind = TabKind::ormExport() };
    const TabSet set { connectionId, { dropped, kept }, dropped.id };
    // The first key is no identifier, so its set is dropped; the second is one in lower case and
    // must still be recognised. Within that set the ORM export goes, and the active position
    // passes to the remaining tab.
    const Json sets { { "no identifier", set }, { uuidText(connectionId).toLower().toStdString(), set } };
    writeFileAtomically(path, jsonBytes({ { "version", 1 }, { "sets", sets }, { "activeConnectionId", nullptr } }));

    const TabRegistry expected { { { connectionId, TabSet { connectionId, { kept }, kept.id } } } };
    EXPECT_TRUE(TabPersistence(path).load() == expected);
}

TEST_F(TabSaving, KeepsThePreviousFileAsBackup)
{
    TabPersistence persistence(path);
    // A temporary file left by an interrupted save must neither hinder the next save nor remain
    // after it.
    writeFileAtomically(path + ".tmp", "left over");
    persistence.save(registryWithText("first"));
    EXPECT_FALSE(QFile::exists(path + ".bak"));
    persistence.save(registryWithText("second"));
    persistence.save(registryWithText("third"));
    EXPECT_EQ(textSavedIn(path), "third");
    EXPECT_EQ(textSavedIn(path + ".bak"), "second");
    EXPECT_FALSE(QFile::exists(path + ".tmp"));
}

TEST_F(TabSaving, KeepsEveryDamagedFileAsideAndOpensTheBackup)
{
    const QList<std::pair<QString, QByteArray>> damages {
        { ".unreadable", R"({"version":1,"sets":{"AAAA)" },
        { ".unreadable-2", "" },
        { ".unreadable-3", R"({"version":2,"sets":{}})" },
        { ".unreadable-4", R"({"version":1,"sets":[]})" },
        { ".unreadable-5",
          jsonBytes({ { "version", 1 }, { "sets", { { uuidText(connectionId).toStdString(), 1 } } } }) },
    };
    // The first round has no backup to open, so nothing loads. Later rounds find "two", because
    // saving "one", "two" and "three" leaves the last but one as backup.
    std::optional<QString> backup;
    for (const auto &[suffix, content] : damages) {
        writeFileAtomically(path, content);
        TabPersistence persistence(path);
        EXPECT_EQ(textSavedIn(path), backup) << suffix;
        // textSavedIn has already loaded this file once, yet it must still count as unreadable
        // here: loading alone does not replace it.
        persistence.load();
        EXPECT_TRUE(persistence.isUnreadable());
        for (const char *text : { "one", "two", "three" })
            persistence.save(registryWithText(text));
        EXPECT_EQ(textSavedIn(path), "three");
        backup = "two";
    }
    // Checked after all rounds, so a later damaged file that overwrote an earlier one would be
    // noticed.
    for (const auto &[suffix, content] : damages)
        EXPECT_EQ(readFile(path + suffix), content) << suffix;
}

TEST_F(TabSaving, AKillAtAnyStepLeavesTheOldTabsOrTheNew)
{
    TabPersistence persistence(path);
    const TabRegistry changed = registryWithText("new");
    QSet<QString> survivors;
    // Has no upper limit: it ends when the work finishes before the kill. Files change only
    // through system calls, so stopping around each of them covers the states a kill can leave.
    for (int steps = 0;; ++steps) {
        persistence.save(registryWithText("old"));
        if (!killedAfterSteps(steps, [&] { persistence.save(changed); }))
            break;
        survivors.insert(textSavedIn(path).value_or("nothing"));
    }
    // Nothing is collected when the very first round returns false, which means that tracing is
    // forbidden.
    if (survivors.isEmpty())
        GTEST_SKIP() << "This machine lets no process trace its child";
    EXPECT_THAT(survivors, testing::UnorderedElementsAre("old", "new"));
}

TEST_F(TabSaving, SavesWhileTheUserTypesWithoutAPause)
{
    tabs.activateConnection(connectionId);
    TabPersistenceController saving(tabs);
    QString text;
    for (int save = 0; save < 2; ++save) {
        const qsizetype typedBefore = text.size();
        // Each try types one more letter, so there is no quiet moment. A save that waited for a
        // pause would not come, and the file would not outgrow typedBefore.
        ASSERT_TRUE(eventually([&] {
            type(text += 'x');
            return textSavedIn(path).value_or("").size() > typedBefore;
        }));
    }
    EXPECT_TRUE(eventually([&] { return textSavedIn(path) == text; }));
}

TEST_F(TabSaving, TriesAgainAfterAFailure)
{
    TabPersistenceController saving(tabs);
    tabs.activateConnection(connectionId);
    type("before");
    saving.saveNow();

    // A directory in the place of the temporary file makes the save fail, and the earlier file
    // must stay as it was.
    QDir().mkdir(path + ".tmp");
    type("after");
    saving.saveNow();
    EXPECT_EQ(textSavedIn(path), "before");

    QDir().rmdir(path + ".tmp");
    // No saveNow follows, so the controller itself has to write the text that is still unsaved.
    tabs.activateTabAtIndex(0);
    EXPECT_TRUE(eventually([&] { return textSavedIn(path) == "after"; }));
}
