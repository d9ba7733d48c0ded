#include "AppTest.h"
#include "platform/files/Files.h"
#include "support/Browser.h"
#include "support/CloudService.h"
#include "ui/feedback/ToastView.h"

#include <QApplication>
#include <QDirIterator>

namespace {

using CloudWindow = AppTest;

TEST_F(CloudWindow, WhoHasNoApplicationYetIsLedToWhereItIsEntered)
{
    start();
    click("Connect Supabase");
    EXPECT_TRUE(eventually([] {
        const QWidget *focus = QApplication::focusWidget();
        return focus && focus->accessibleName() == "Client identifier:" && !focus->visibleRegion().isEmpty();
    }));
}

TEST_F(CloudWindow, ANewUserGetsFromTheSidebarToAConnectionThatWorksAfterARestart)
{
    const CloudService service(CloudService::Databases::shop);
    Browser browser;
    start();
    click("Connect Supabase");
    browser.signIn();
    row("Acme / shop");
    ASSERT_TRUE(eventually([] { return !frontSheet(); }));

    click("Acme / shop");
    waitForSheet();
    activate();
    press("Tab");
    type(CloudService::shopPassword);
    press("Return");
    ASSERT_TRUE(eventually([this] { return window->findChild<ToastView *>(); }));

    activate();
    press("Ctrl+Q");
    waitForEnd();
    const QStringList requestsBefore = service.requests();
    start();
    row("acme@supabase");
    connectTo("shop");
    row("orders");
    EXPECT_EQ(service.requests(), requestsBefore) << "nobody has asked for the projects";

    for (QDirIterator files(QDir::homePath(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
         files.hasNext();)
        EXPECT_FALSE(readFile(files.next())->contains("sesame")) << files.filePath();
}

}
