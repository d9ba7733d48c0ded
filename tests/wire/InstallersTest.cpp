#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "support/Testing.h"
#include "wire/CLIToolLink.h"
#include "wire/MCPInstaller.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct Installers : testing::Test {
    Installers()
    {
        for (const QString &program : { brin, server }) {
            put(program, "#!/bin/sh\n");
            QFile::setPermissions(program, QFile::ReadOwner | QFile::ExeOwner);
        }
    }

    static void put(const QString &path, const QByteArray &content)
    {
        QDir().mkpath(QFileInfo(path).path());
        writeFileAtomically(path, content);
    }

    static QStringList lines(const QList<MCPInstaller::ClientResult> &results)
    {
        QStringList lines;
        for (const auto &result : results)
            lines.append(result.name + ": " + result.statusText());
        return lines;
    }

    const QString home = TestRun::makeFolder();
    const QString programs = TestRun::makeFolder();
    const QString system = TestRun::makeFolder();
    const QString brin = programs + "/brin";
    const QString server = programs + "/brindle-mcp";
    const QString cursorFile = home + "/.cursor/mcp.json";
    const MCPInstaller installer { home, programs };
    const CLIToolLink link { home, programs, { system + "/missing", system } };
};

}

TEST_F(Installers, OnlyInstalledClientsGetTheEntryAndOnlyOnce)
{
    QDir(home).mkpath(".claude");
    EXPECT_THAT(lines(installer.installAll()),
                ElementsAre("Claude Desktop: Not on this machine", "Claude Code: Configured",
                            "Cursor: Not on this machine", "Windsurf: Not on this machine"));
    const QString file = home + "/.claude.json";
    EXPECT_EQ(jsonBytes(parseJson(*readFile(file))),
              R"({"mcpServers":{"brindle":{"args":[],"command":")" + server.toUtf8() + R"("}}})");
    EXPECT_FALSE(QFile::permissions(file) & (QFile::ReadGroup | QFile::ReadOther));
    EXPECT_THAT(QDir(home).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
                ElementsAre(".claude", ".claude.json"));
    EXPECT_THAT(lines(installer.install({ *installer.client("claude-code") })),
                ElementsAre("Claude Code: Already set up"));

    QFile::remove(server);
    EXPECT_THAT(lines(installer.installAll()),
                ElementsAre("brindle-mcp: Error: brindle-mcp was not found beside Brindle."));
}

TEST_F(Installers, OthersEntriesKeepTheirOrderAndDigitsThroughInstallingAndRemoving)
{
    const QByteArray before = R"({"z":12345678901234567890123,"mcpServers":{"other":{"b":1.10,"a":"\u00e9"})";
    put(cursorFile, before + R"(,"brindle":{"command":"/moved","env":{"XDG_DATA_HOME":"/d"},"args":["a"]}},"a":null})");
    const auto compact = [this] { return readFile(cursorFile)->simplified().replace(' ', ""); };
    const QList cursor = { *installer.client("Cursor") };

    EXPECT_THAT(lines(installer.status(cursor)), ElementsAre("Cursor: Not configured"));
    EXPECT_THAT(lines(installer.install(cursor)), ElementsAre("Cursor: Configured"));
    EXPECT_EQ(compact(),
              before + R"(,"brindle":{"args":[],"command":")" + server.toUtf8()
                  + R"(","env":{"XDG_DATA_HOME":"/d"}}},"a":null})");
    EXPECT_THAT(lines(installer.status(cursor)), ElementsAre("Cursor: Configured"));
    EXPECT_THAT(lines(installer.uninstall(cursor)), ElementsAre("Cursor: Removed"));
    EXPECT_EQ(compact(), before + R"(},"a":null})");
    EXPECT_THAT(lines(installer.uninstall(cursor)), ElementsAre("Cursor: Not configured"));
}

TEST_F(Installers, AnEmptyFileCountsAsNew)
{
    const QList cursor = { *installer.client("Cursor") };
    for (const QByteArray content : { "", " \n" }) {
        put(cursorFile, content);
        EXPECT_THAT(lines(installer.uninstall(cursor)), ElementsAre("Cursor: Not configured"));
        EXPECT_EQ(readFile(cursorFile), content);
        EXPECT_THAT(lines(installer.install(cursor)), ElementsAre("Cursor: Configured"));
        EXPECT_THAT(lines(installer.status(cursor)), ElementsAre("Cursor: Configured"));
    }
}

TEST_F(Installers, AFileThatIsNotUnderstoodStaysAndIsNotQuoted)
{
    QDir(home).mkpath(".codeium/windsurf");
    for (const QByteArray content :
         { R"({"key" "secret"})", R"(["secret"])", R"({"mcpServers":["secret"]})", "{\"secret\":\"\xff\"}" }) {
        put(cursorFile, content);
        const auto results = installer.installAll();
        EXPECT_EQ(results[2].status, MCPInstaller::ClientStatus::failed) << content.data();
        EXPECT_FALSE(results[2].message.contains("secret"));
        EXPECT_EQ(readFile(cursorFile), content);
        EXPECT_NE(results[3].status, MCPInstaller::ClientStatus::failed);
    }
}

TEST_F(Installers, TheLinkReplacesAnOldOneInTheFirstFolderThatTakesIt)
{
    QFile::link(server, system + "/brin");
    EXPECT_EQ(link.installed()->foreignTarget, server);

    EXPECT_EQ(link.installCLITool().text,
              "You can now use 'brin .' from the terminal.\nInstalled to: " + system + "/brin");
    EXPECT_EQ(QFile::symLinkTarget(system + "/brin"), brin);
    EXPECT_EQ(link.installed()->foreignTarget, std::nullopt);
    EXPECT_FALSE(QFile::exists(home + "/.local"));
}

TEST_F(Installers, ALinkInTheHomeSaysWhetherThePathLeadsThere)
{
    const CLIToolLink inHome(home, programs, {});
    const QByteArray path = qgetenv("PATH"), shell = qgetenv("SHELL");
    for (const auto &[program, advice] : { std::pair { "/bin/bash", "Log in again or add it" },
                                           { "/usr/bin/zsh", ">>~/.zshrc" },
                                           { "/usr/bin/fish", "fish_add_path" } }) {
        qputenv("SHELL", program);
        EXPECT_THAT(inHome.installCLITool().text.toStdString(),
                    AllOf(HasSubstr("not on your PATH yet."), HasSubstr(advice)));
    }
    qputenv("SHELL", shell);
    qputenv("PATH", path + ':' + (home + "/.local/bin").toUtf8());
    EXPECT_EQ(inHome.installCLITool().text,
              "You can now use 'brin .' from the terminal.\nInstalled to: " + home + "/.local/bin/brin");
    qputenv("PATH", path);
}

TEST_F(Installers, AFolderNamedBrinIsLeftAloneAndADanglingLinkRemoved)
{
    put(system + "/brin/notes", "mine");
    EXPECT_TRUE(link.installCLITool().succeeded);
    EXPECT_EQ(link.installed()->path, home + "/.local/bin/brin");
    EXPECT_THAT(QDir(system).entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot), ElementsAre("brin"));

    QFile::remove(brin);
    EXPECT_FALSE(link.installed());
    EXPECT_EQ(link.installCLITool().title, "CLI binary not found");
    EXPECT_EQ(link.uninstallCLITool().title, "CLI Tool Removed");
    EXPECT_EQ(link.uninstallCLITool().title, "No CLI Tool Found");
    EXPECT_EQ(readFile(system + "/brin/notes"), "mine");
}

TEST_F(Installers, AnotherProgramOfThatNameStays)
{
    const QString other = TestRun::makeFolder() + "/brin";
    put(other, "other");
    const QString paths[] = { system + "/brin", home + "/.local/bin/brin" };
    put(paths[0], "mine");
    QDir().mkpath(home + "/.local/bin");
    QFile::link(other, paths[1]);

    EXPECT_FALSE(link.installed());
    EXPECT_EQ(link.installCLITool().text, paths[1] + " is not Brindle's. Move it away, then install again.");
    EXPECT_EQ(link.uninstallCLITool().title, "No CLI Tool Found");
    EXPECT_EQ(readFile(paths[0]), "mine");
    EXPECT_EQ(QFile::symLinkTarget(paths[1]), other);

    QFile::remove(paths[1]);
    const QByteArray path = qgetenv("PATH");
    qputenv("PATH", (system + ':').toUtf8() + path);
    QFile::setPermissions(paths[0], QFile::ReadOwner | QFile::ExeOwner);
    EXPECT_EQ(link.installCLITool().text,
              "Installed to: " + paths[1] + "\n'brin' still starts " + paths[0] + ", which comes first on your PATH.");
    qputenv("PATH", path);
    EXPECT_EQ(link.uninstallCLITool().title, "CLI Tool Removed");
    EXPECT_EQ(readFile(paths[0]), "mine");
}

TEST_F(Installers, TheProgramItselfIsNeverReplacedOrRemoved)
{
    const CLIToolLink besidePrograms(home, programs, { programs });
    EXPECT_TRUE(besidePrograms.installCLITool().succeeded);
    EXPECT_EQ(besidePrograms.uninstallCLITool().title, "No CLI Tool Found");
    EXPECT_EQ(readFile(brin), "#!/bin/sh\n");
}

TEST_F(Installers, ALinkThatCannotBeMadeSaysWhere)
{
    put(home + "/.local", "a file");
    const auto outcome = CLIToolLink(home, programs, {}).installCLITool();
    EXPECT_FALSE(outcome.succeeded);
    EXPECT_EQ(outcome.text, "Could not create " + home + "/.local/bin/brin: " + qt_error_string(ENOTDIR));
}
