// The built program as a process of its own, with real keys and signals.

#include "model/UserSettings.h"
#include "platform/files/Files.h"
#include "support/KeyRing.h"
#include "support/Testing.h"
#include "tabs/TabPersistenceController.h"
#include "tabs/TabsCoordinator.h"

#include <QClipboard>
#include <QDir>
#include <QGuiApplication>
#include <QProcess>
#include <QScreen>
#include <csignal>

namespace {

// Waits until the tool has finished, so calls in a row keep their order. The line break it prints
// at the end is cut off, and a tool that cannot start gives an empty string.
QString xdotool(const QStringList &arguments)
{
    QProcess process;
    process.start("xdotool", arguments);
    process.waitForFinished(120'000);
    return process.readAllStandardOutput().trimmed();
}

// Starts the program on construction and reaches its window from outside, by process id. QProcess
// kills a process that is still running when it is destroyed, so a test that breaks off leaves
// none behind.
class Program : public QProcess {
public:
    Program()
    {
        // The child inherits this. A report about leaks would otherwise change the exit code that
        // endsWell() checks.
        qputenv("ASAN_OPTIONS", "detect_leaks=0");
        setProcessChannelMode(ForwardedChannels);
        start(TestRun::buildFolder() + "/Brindle", QStringList());
    }

    /// Empty while none is on screen.
    QString window() const
    {
        // With --all a window must meet every condition; otherwise one that merely has a fitting
        // name would be found too.
        return xdotool(
            { "search", "--all", "--onlyvisible", "--pid", QString::number(processId()), "--name", "^Brindle" });
    }

    // Needed before any key is sent: the keys name no window and go to the one with the focus.
    // --sync returns only when the focus has arrived.
    void focus() const
    {
        ASSERT_TRUE(eventually([this] { return !window().isEmpty(); }));
        xdotool({ "windowfocus", "--sync", window() });
    }

    bool connectsTo(const QString &name) const
    {
        // The window is looked up at each try, as the title changes only when the connection is
        // there.
        return eventually([&] { return xdotool({ "getwindowname", window() }).contains(name); });
    }

    // Needs a window on screen: an empty id would become 0, which stands for the whole screen.
    QImage picture() const { return QGuiApplication::primaryScreen()->grabWindow(window().toULongLong()).toImage(); }

    void savePicture(const QString &name) const
    {
        QDir(TestRun::buildFolder()).mkpath("pictures");
        picture().save(TestRun::buildFolder() + "/pictures/" + name + ".png");
    }

    // A timeout, a crash and an exit code other than 0 all count as failure. The code means
    // something only after a normal exit, hence the order.
    bool endsWell() { return waitForFinished(120'000) && exitStatus() == NormalExit && exitCode() == 0; }
};

/// Has the program copy its result until there is one with this text.
bool resultHolds(const QString &text)
{
    // The inner wait gives one copy time to arrive; when it runs out without the text, the outer
    // one presses the keys again.
    return eventually([&text] {
        xdotool({ "key", "ctrl+shift+c" });
        // Each copy voids a reading that is under way, so the next one has to wait.
        return eventually([&text] { return QGuiApplication::clipboard()->text().contains(text); }, 2000);
    });
}

// Prepares the file from which the program starts into an empty editor. The id is newly made, so
// no saved connection goes with it. To be called while no program is running, since both write the
// same file.
void saveOneEmptyTab()
{
    TabsCoordinator tabs;
    TabPersistenceController persistence(tabs);
    tabs.activateConnection(QUuid::createUuid());
    persistence.saveNow();
}

// Reads what is on disk, not what the program shows. The active tab must be an SQL tab; for
// another kind std::get throws.
QString savedText()
{
    const TabRegistry registry = TabPersistence(TabPersistence::defaultFilePath()).load();
    return std::get<SQLPayload>(registry.activeSet()->activeTab()->payload).sqlText;
}

}

TEST(BuiltProgram, LeadsFromTheDemoToAResultThatCanBeHadAgainAfterARestart)
{
    {
        // This block ends the first program before the second one starts.
        Program program;
        program.focus();
        xdotool({ "key", "Tab", "Tab", "Return" }); // "Explore Demo" is the last control
        ASSERT_TRUE(program.connectsTo("Brindle Demo"));
        xdotool({ "type", "SELECT * FROM cust" });
        // Completes "cust" to "customers", as the saved text shows below.
        xdotool({ "key", "Return" }); // takes the completion
        xdotool({ "type", " WHERE id = 3" });
        xdotool({ "key", "ctrl+Return" });
        EXPECT_TRUE(resultHolds("Sofia Marchetti"));
        program.savePicture("program-result");
        xdotool({ "key", "ctrl+q" });
        ASSERT_TRUE(program.endsWell());
    }
    EXPECT_EQ(savedText(), "SELECT * FROM customers WHERE id = 3");

    Program program;
    program.focus();
    xdotool({ "key", "alt+r" });
    ASSERT_TRUE(program.connectsTo("Brindle Demo"));
    // The text is back with the caret at its end: the 3 goes, a 4 comes, and the query asks for id
    // = 4. This row differs from the one before, so what is left on the clipboard cannot pass for
    // the new result.
    xdotool({ "key", "BackSpace", "4", "ctrl+Return" });
    EXPECT_TRUE(resultHolds("Kenji Watanabe"));
    program.savePicture("program-second-start");
    xdotool({ "key", "ctrl+q" });
    EXPECT_TRUE(program.endsWell());
}

TEST(BuiltProgram, LoadsNoLibraryOfAFeatureThatIsNotInUse)
{
    saveOneEmptyTab();
    Program program;
    program.focus();
    xdotool({ "key", "1" });
    ASSERT_TRUE(eventually([] { return savedText() == "1"; })); // so the start is over

    // If the list cannot be read it is empty. The check for Widgets then fails, so the checks for
    // absence below cannot pass for lack of data.
    const QByteArray mapped = readFile(QString("/proc/%1/maps").arg(program.processId())).value_or("");
    EXPECT_TRUE(mapped.contains("/libQt6Widgets"));
    // Compared as the beginning of a file name: "pq" finds "/libpq" with any ending.
    for (const QByteArray name :
         { "pq", "mariadb", "mongoc", "bson", "cmark", "pam", "secret", "qjpeg", "Qt6WebEngine" })
        EXPECT_FALSE(mapped.contains("/lib" + name)) << name.constData();
    program.terminate();
    EXPECT_TRUE(program.endsWell());
}

TEST(BuiltProgram, KeepsTheLastKeyHoweverItIsAskedToEnd)
{
    saveOneEmptyTab();
    {
        Program program;
        program.focus();
        xdotool({ "type", "12" });
        // The last digit and the quit come in one call, which leaves no pause in which a delayed
        // save could run.
        xdotool({ "key", "3", "ctrl+q" });
        ASSERT_TRUE(program.endsWell());
        EXPECT_EQ(savedText(), "123");
    }
    // Each round adds a 4 to what the one before left: "123" becomes "1234", then "12344".
    for (const int number : { SIGTERM, SIGINT }) {
        const QString expected = savedText() + '4';
        Program program;
        program.focus();
        xdotool({ "key", "4" });
        ASSERT_TRUE(eventually([&expected] { return savedText() == expected; }));
        // The text was already saved, so the file is removed: only a save made on the signal can
        // bring it back.
        QFile::remove(TabPersistence::defaultFilePath());
        kill(pid_t(program.processId()), number);
        ASSERT_TRUE(program.endsWell());
        EXPECT_EQ(savedText(), expected);
    }
}

TEST(BuiltProgram, SavesWhileTheUserTypesWithoutAPause)
{
    saveOneEmptyTab();
    // 3000 keys at 60 ms each take about 180 seconds, so the typist is still busy when the program
    // is killed. The check of its state below makes sure of that.
    const QString typed = QString("1234567890").repeated(300);
    QString savedBeforeCrash;
    {
        Program program;
        program.focus();
        QProcess typist;
        typist.start("xdotool", { "type", "--delay", "60", typed });
        ASSERT_TRUE(eventually([&] { return (savedBeforeCrash = savedText()).size() > 30; }));
        // Gives the program no chance to save, unlike the signals in the test before.
        program.kill();
        program.waitForFinished();
        EXPECT_EQ(typist.state(), QProcess::Running);
        typist.kill();
        typist.waitForFinished();
        for (const QChar digit : typed.left(10))
            xdotool({ "keyup", digit }); // one that was down just then would repeat for ever
    }
    const QString survived = savedText();
    // Typing went on between the last reading and the kill, so a little more may have been saved.
    // It must continue what was read and still be an unbroken beginning of what was typed.
    EXPECT_TRUE(survived.startsWith(savedBeforeCrash) && typed.startsWith(survived)) << survived;

    Program program;
    program.focus();
    // The file left by the kill has to be good enough to go on working with.
    xdotool({ "key", "0", "ctrl+q" });
    ASSERT_TRUE(program.endsWell());
    EXPECT_EQ(savedText(), survived + '0');
}

TEST(BuiltProgram, FollowsTheDesktopIntoDarkAndBack)
{
    KeyRing::use(); // for its session bus
    settings().setValue(UserSettings::appTheme, AppTheme::system);
    Program program;
    program.focus();
    // Light comes first so that both changes are seen, the one to dark and the one back.
    for (const bool isDark : { false, true, false }) {
        EXPECT_TRUE(eventually([&] {
            // Sent again at each try, as a signal that comes before the program listens is lost.
            // For this setting 1 asks for dark and 2 for light.
            QProcess::execute("dbus-send",
                              { "--session", "/org/freedesktop/portal/desktop",
                                "org.freedesktop.portal.Settings.SettingChanged", "string:org.freedesktop.appearance",
                                "string:color-scheme", isDark ? "variant:uint32:1" : "variant:uint32:2" });
            const QImage picture = program.picture();
            // One pixel three quarters across and down stands for the window. Lightness runs from
            // 0 to 255, so below 128 is dark.
            return (picture.pixelColor(picture.width() * 3 / 4, picture.height() * 3 / 4).lightness() < 128) == isDark;
        })) << isDark;
    }
    program.terminate();
    EXPECT_TRUE(program.endsWell());
}

TEST(BuiltProgram, ASecondStartBringsBackTheWindowOfTheFirst)
{
    Program first;
    first.focus();
    xdotool({ "key", "ctrl+w" });
    // The window is gone but the process lives on, which the second start depends on.
    ASSERT_TRUE(eventually([&first] { return first.window().isEmpty(); }));

    // The second process has to end by itself with code 0, as nobody tells it to quit.
    EXPECT_TRUE(Program().endsWell());
    // Waits until the first process has a window on screen again.
    first.focus();
    xdotool({ "key", "ctrl+q" });
    EXPECT_TRUE(first.endsWell());
}
