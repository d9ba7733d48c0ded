#include "connectioneditor/prompts/HostKeySheet.h"

#include "support/Testing.h"
#include "support/Widgets.h"

#include <QDialog>

using Kind = HostKeyQuestion::Kind;

TEST(HostKeySheet, GivesTheAnswerOfItsButtonAndRefusesOtherwise)
{
    QWidget window;
    showAndActivate(&window, 720, 420);
    const HostKey key { "ssh-ed25519", "a key" };
    const auto click
        = [](const QString &text) { return [text](QDialog *sheet, std::stop_source) { clickButton(sheet, text); }; };
    const auto press
        = [](Qt::Key key) { return [key](QDialog *sheet, std::stop_source) { QTest::keyClick(sheet, key); }; };

    const struct {
        Kind kind;
        std::function<void(QDialog *, std::stop_source)> act;
        HostKeyAnswer answer;
    } cases[] = {
        { Kind::unknownHost, click("Trust & Save"), HostKeyAnswer::trustAndSave },
        { Kind::unknownHost, click("Connect Once"), HostKeyAnswer::connectOnce },
        { Kind::unknownHost, click("Cancel"), HostKeyAnswer::refuse },
        { Kind::unknownHost, press(Qt::Key_Escape), HostKeyAnswer::refuse },
        { Kind::unknownHost, [](QDialog *, std::stop_source stop) { stop.request_stop(); }, HostKeyAnswer::refuse },
        { Kind::keyChanged, click("Accept New Key"), HostKeyAnswer::trustAndSave },
        { Kind::keyChanged, press(Qt::Key_Return), HostKeyAnswer::refuse },
        { Kind::keyChanged, [](QDialog *sheet, std::stop_source) { delete sheet; }, HostKeyAnswer::refuse },
    };
    for (const auto &[kind, act, expected] : cases) {
        std::stop_source stop;
        const auto answer = askAboutHostKey({ kind, "[bastion.example.com]:2222", key }, stop.get_token());
        QDialog *sheet = waitForSheet();
        EXPECT_THAT(visibleTexts(sheet), testing::Contains(key.fingerprint()));
        if (expected == HostKeyAnswer::trustAndSave)
            savePictures(&window, kind == Kind::unknownHost ? "host-key-unknown" : "host-key-changed");
        act(sheet, stop);
        EXPECT_EQ(wait(answer), expected);
        ASSERT_TRUE(eventually([&] { return !window.findChild<QDialog *>(); }));
    }
}
