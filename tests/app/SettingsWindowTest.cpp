#include "AppTest.h"

#include "ai/service/AIService.h"
#include "platform/Keychain.h"
#include "settings/SettingsWindow.h"
#include "support/KeyRing.h"
#include "support/StandInAI.h"
#include "ui/Commands.h"

#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QWindow>

namespace {

class SettingsInTheProgram : public AppTest {
protected:
    void SetUp() override { AIService::shared().reload(); }

    QWidget *openSettings()
    {
        press("Ctrl+,");
        QWidget *opened = window->findChild<SettingsWindow *>();
        EXPECT_TRUE(eventually([opened] {
            opened->activateWindow();
            return QApplication::activeWindow() == opened;
        }));
        return opened;
    }

    StandInAI programs;
};

TEST_F(SettingsInTheProgram, OpenOnceWorkByKeyboardAndChangeTheWindowBehindThem)
{
    saveOrchard("Orchard");
    start();
    connectTo("Orchard");
    EXPECT_FALSE(canDispatchCommand(Command::checkForUpdates));
    clickButton(window, "Choose connection");
    EXPECT_TRUE(QApplication::activePopupWidget());
    const QPointer<QWidget> settingsWindow = openSettings();
    EXPECT_FALSE(QApplication::activePopupWidget());
    EXPECT_FALSE(settingsWindow->windowHandle()->transientParent()) << "it would lie above what the other window asks";
    activate();
    EXPECT_EQ(openSettings(), settingsWindow);

    press("Ctrl+PgDown");
    while (QApplication::focusWidget()->accessibleName() != "Editor font size:")
        press("Tab");
    press("Down");
    EXPECT_EQ(editor()->font().pixelSize(), 15);

    press("Ctrl+W");
    ASSERT_TRUE(eventually([&] { return !settingsWindow; }));
    EXPECT_EQ(tabTitles().size(), 1);
    activate();
    EXPECT_TRUE(findButton(openSettings(), "Editor")->isChecked());
}

TEST_F(SettingsInTheProgram, OpenOnTheAssistantsPaneFromTheChatAndKeepAKeyTypedJustBeforeQuitting)
{
    KeyRing::use();
    start();
    press("Ctrl+Shift+A");
    QWidget *settingsWindow = openSettings();
    clickButton(settingsWindow, "OpenAI");
    QLineEdit *field = nullptr;
    ASSERT_TRUE(eventually([&] {
        field = settingsWindow->findChild<QLineEdit *>();
        return field->echoMode() == QLineEdit::Password && field->isEnabled();
    }));
    field->setFocus();
    type("typed last");
    press("Ctrl+Q");
    waitForEnd();
    EXPECT_EQ(wait(keychainRead("brindle.ai.openai")), "typed last");
    KeyRing::stop();
}

}
