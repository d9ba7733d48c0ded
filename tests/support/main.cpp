#include "support/Testing.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <csignal>

// PAM and libssh2 lose a few bytes of their own; on Debian 13 so do GLib's proxies and Qt's call to the
// desktop portal.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libpam\nleak:pam_\nleak:libssh2\nleak:g_malloc0\nleak:g_realloc\nleak:QGenericUnixServices\n";
}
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

int main(int argc, char **argv)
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
