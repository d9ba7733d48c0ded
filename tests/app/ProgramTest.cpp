// The built program as a process of its own, with real keys and signals.

#include "support/Testing.h"
#include "tabs/TabPersistenceController.h"
#include "tabs/TabsCoordinator.h"

#include <QProcess>
#include <csignal>

namespace {

QString xdotool(const QStringList &arguments)
{
    QProcess process;
    process.start("xdotool", arguments);
    process.waitForFinished(120'000);
    return process.readAllStandardOutput().trimmed();
}

class Program : public QProcess {
public:
    Program()
    {
        qputenv("ASAN_OPTIONS", "detect_leaks=0");
        setProcessChannelMode(ForwardedChannels);
        start(TestRun::buildFolder() + "/Brindle", QStringList());
    }

    /// Empty while none is on screen.
    QString window() const
    {
        return xdotool(
            { "search", "--all", "--onlyvisible", "--pid", QString::number(processId()), "--name", "^Brindle" });
    }

    void focus() const
    {
        ASSERT_TRUE(eventually([this] { return !window().isEmpty(); }));
        xdotool({ "windowfocus", "--sync", window() });
    }

    bool endsWell() { return waitForFinished(120'000) && exitStatus() == NormalExit && exitCode() == 0; }
};

void saveOneEmptyTab()
{
    TabsCoordinator tabs;
    TabPersistenceController persistence(tabs);
    tabs.activateConnection(QUuid::createUuid());
    persistence.saveNow();
}

QString savedText()
{
    const TabRegistry registry = TabPersistence(TabPersistence::defaultFilePath()).load();
    return std::get<SQLPayload>(registry.activeSet()->activeTab()->payload).sqlText;
}

}

TEST(BuiltProgram, KeepsTheLastKeyHoweverItIsAskedToEnd)
{
    saveOneEmptyTab();
    {
        Program program;
        program.focus();
        xdotool({ "type", "12" });
        xdotool({ "key", "3", "ctrl+q" });
        ASSERT_TRUE(program.endsWell());
        EXPECT_EQ(savedText(), "123");
    }
    for (const int number : { SIGTERM, SIGINT }) {
        const QString expected = savedText() + '4';
        Program program;
        program.focus();
        xdotool({ "key", "4" });
        ASSERT_TRUE(eventually([&expected] { return savedText() == expected; }));
        QFile::remove(TabPersistence::defaultFilePath());
        kill(pid_t(program.processId()), number);
        ASSERT_TRUE(program.endsWell());
        EXPECT_EQ(savedText(), expected);
    }
}

TEST(BuiltProgram, SavesWhileTheUserTypesWithoutAPause)
{
    saveOneEmptyTab();
    const QString typed = QString("1234567890").repeated(300);
    QString savedBeforeCrash;
    {
        Program program;
        program.focus();
        QProcess typist;
        typist.start("xdotool", { "type", "--delay", "60", typed });
        ASSERT_TRUE(eventually([&] { return (savedBeforeCrash = savedText()).size() > 30; }));
        program.kill();
        program.waitForFinished();
        EXPECT_EQ(typist.state(), QProcess::Running);
        typist.kill();
        typist.waitForFinished();
        for (const QChar digit : typed.left(10))
            xdotool({ "keyup", digit }); // one that was down just then would repeat for ever
    }
    const QString survived = savedText();
    EXPECT_TRUE(survived.startsWith(savedBeforeCrash) && typed.startsWith(survived)) << survived;

    Program program;
    program.focus();
    xdotool({ "key", "0", "ctrl+q" });
    ASSERT_TRUE(program.endsWell());
    EXPECT_EQ(savedText(), survived + '0');
}

TEST(BuiltProgram, ASecondStartBringsBackTheWindowOfTheFirst)
{
    Program first;
    first.focus();
    xdotool({ "key", "ctrl+w" });
    ASSERT_TRUE(eventually([&first] { return first.window().isEmpty(); }));

    EXPECT_TRUE(Program().endsWell());
    first.focus();
    xdotool({ "key", "ctrl+q" });
    EXPECT_TRUE(first.endsWell());
}
