#include "support/Testing.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sanitizer/lsan_interface.h>

// PAM, libssh2 and the C library's search for locales lose a few bytes of their own; on Debian 13 so do GLib's proxies
// and Qt's call to the desktop portal.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libpam\nleak:pam_\nleak:libssh2\nleak:argz_add_sep\n"
           "leak:g_malloc0\nleak:g_realloc\nleak:QGenericUnixServices\n";
}
extern "C" const char *__lsan_default_options() { return "print_suppressions=0"; }
extern "C" const char *__ubsan_default_options() { return "print_stacktrace=1"; }

namespace {

class FreshStart final : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo &) override { TestRun::renewHome(); }
    void OnTestEnd(const testing::TestInfo &) override
    {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
};

}

static int runTests(int argc, char **argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    testing::InitGoogleTest(&argc, argv);
    TestRun::begin();
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    Look::apply(Look::Appearance::Light);
    testing::UnitTest::GetInstance()->listeners().Append(new FreshStart);
    return RUN_ALL_TESTS();
}

int main(int argc, char **argv)
{
    const int exitCode = runTests(argc, argv);
    __lsan_do_leak_check();
    std::fflush(nullptr);
    // Like the program itself: threads may still run.
    std::quick_exit(exitCode);
}
