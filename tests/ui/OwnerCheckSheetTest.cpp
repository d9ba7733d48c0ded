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

TEST(OwnerCheckSheet, KeepsThePasswordFromWhatLiesBelowWhenItsAskerGoes)
{
    QWidget window;
    auto *editor = new QLineEdit(&window);
    showAndActivate(&window);
    editor->setFocus();
    std::stop_source asker;
    const auto answer = OwnerCheckSheet::ask("Access password for Shop", TestRun::makeFolder(),
                                             { "An AI agent wants to connect to “Shop”.", asker.get_token() });
    const QPointer<QDialog> sheet = waitForSheet();
    QTest::keyClick(window.windowHandle(), 's');
    asker.request_stop();
    EXPECT_FALSE(wait(answer));
    QTest::keyClick(window.windowHandle(), 'e');
    EXPECT_EQ(editor->text(), "");
    ASSERT_TRUE(sheet);
    EXPECT_EQ(sheet->findChild<QLineEdit *>()->text(), "se");
    EXPECT_TRUE(visibleTexts(sheet).join(' ').contains("This request is over"));
    QTest::keyClick(window.windowHandle(), Qt::Key_Escape);
    EXPECT_TRUE(editor->hasFocus());
}

}
