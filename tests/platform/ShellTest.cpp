#include "platform/files/Files.h"
#include "platform/process/CLIProcess.h"
#include "platform/process/Shell.h"
#include "support/Testing.h"

namespace {

TEST(Shell, TakesAQuotedTextAsOneWord)
{
    for (const QString shell : { "/bin/sh", "/usr/bin/fish" }) {
        if (!isExecutableFile(shell))
            continue;
        for (const QString text :
             { "", "it's", "a  b\nc", "$(exit 1) `x` \\ \" * ; ü", "\\' true; echo ran #", "\\\\" }) {
            const ChildProcess echo { shell, { "-c", "printf '[%s]' " + shellQuoted(text) } };
            EXPECT_EQ(QString(wait(runCLIProcess(echo)).standardOutput), '[' + text + ']');
        }
    }
}

TEST(Shell, FindsAProgramThatOnlyItsStartUpFilesPutOnThePath)
{
    const QString home = QDir::homePath();
    writeFileAtomically(home + "/own-tool", "#!/bin/sh\n");
    QFile::setPermissions(home + "/own-tool", QFile::ReadOwner | QFile::ExeOwner);
    writeFileAtomically(home + "/.profile", R"(PATH=$HOME:$PATH; echo /bin/sh; printf '\033]0;title\007\033[32m')");
    const auto restore = qScopeGuard([shell = qgetenv("SHELL")] { qputenv("SHELL", shell); });
    for (const char *shell : { "/bin/bash", "/bin/sh", "" }) {
        qputenv("SHELL", shell);
        EXPECT_EQ(wait(findInLoginShell("own-tool")), home + "/own-tool") << shell;
        EXPECT_EQ(wait(findInLoginShell("no-such-tool; echo /bin/sh")), std::nullopt) << shell;
    }
}

}
