#include "platform/files/Files.h"
#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/overlays/OwnerCheckSheet.h"

#include <QAbstractButton>
#include <QLineEdit>

namespace {

void enter(QDialog *sheet, const QString &password)
{
    sheet->findChild<QLineEdit *>()->setText(password);
    clickButton(sheet, "Confirm");
}

bool comesToSay(const QDialog *sheet, const QString &text)
{
    return eventually([&] { return visibleTexts(sheet).contains(text); });
}

TEST(OwnerCheckSheet, PassesOnlyWithThePasswordThatPAMAccepts)
{
    const QString rules = TestRun::makeFolder();
    writeFileAtomically(rules + "/brindle",
                        "auth sufficient pam_exec.so expose_authtok quiet /usr/bin/grep -qzx sesame\n"
                        "auth required pam_deny.so\n");
    QWidget window;
    showAndActivate(&window);
    const auto answer = OwnerCheckSheet::ask("Access password for Shop", rules);
    QDialog *sheet = waitForSheet();
    enter(sheet, "guess");
    ASSERT_TRUE(comesToSay(sheet, "This password is not right."));
    savePictures(&window, "owner-check");
    EXPECT_FALSE(answer.isFinished());
    enter(sheet, "sesame");
    EXPECT_TRUE(wait(answer));
}

TEST(OwnerCheckSheet, SaysSoAndRefusesWhereItCannotCheck)
{
    const auto answer = OwnerCheckSheet::ask("Access password for Shop", TestRun::makeFolder());
    QDialog *sheet = waitForSheet();
    enter(sheet, "sesame");
    ASSERT_TRUE(comesToSay(sheet, "Passwords cannot be checked on this computer."));
    EXPECT_FALSE(findButton(sheet, "Confirm")->isEnabled());
    clickButton(sheet, "Cancel");
    EXPECT_FALSE(wait(answer));
}

}
