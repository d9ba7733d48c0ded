#include "SettingsTest.h"
#include "cloud/views/CloudActions.h"
#include "connections/ConnectionManager.h"
#include "model/UserSettings.h"
#include "platform/Keychain.h"
#include "settings/cloud/CloudAccountsSettingsView.h"
#include "support/Browser.h"
#include "support/CloudService.h"
#include "support/KeyRing.h"

namespace {

class CloudSettings : public SettingsTest {
protected:
    void TearDown() override { window.reset(); }

    void openPane()
    {
        auto *store = new CloudAccountStore(&mainWindow);
        auto *actions = new CloudActions(*store, connections, &mainWindow);
        open([=] { return new CloudAccountsSettingsView(*store, *actions); });
    }

    CloudService service;
    ConnectionManager connections;
    QWidget mainWindow;
};

TEST_F(CloudSettings, FollowsAnAccountFromADeadTokenToItsDisconnecting)
{
    Browser browser;
    CloudService::saveLinkedAccount();
    service.revokeTokens();
    openPane();
    EXPECT_TRUE(says("Refreshing…"));
    EXPECT_FALSE(findButton(window.get(), "Refresh")->isEnabled());
    ASSERT_TRUE(comesToSay("⚠ Reauth needed"));
    EXPECT_TRUE(says("The sign-in has expired."));
    EXPECT_FALSE(says("0 projects"));
    savePictures(window.get(), "settings-cloud-reauth");

    click("Reconnect");
    EXPECT_TRUE(says("Waiting for the browser…"));
    browser.signIn();
    ASSERT_TRUE(comesToSay("2 projects · Last refreshed "));
    EXPECT_FALSE(findButton(window.get(), "Reconnect"));
    EXPECT_TRUE(findButton(window.get(), "+ Link another Supabase account"));
    savePictures(window.get(), "settings-cloud");

    click("Disconnect");
    EXPECT_TRUE(comesToSay("No Supabase accounts linked yet."));
}

TEST_F(CloudSettings, KeepsTheApplicationInTheSettingsAndItsSecretInTheKeyRing)
{
    const auto secret = [] { return wait(keychainRead("cloud.supabase.client-secret")); };
    openPane();
    EXPECT_TRUE(says("http://localhost:54900/oauth/supabase/callback"));
    enter("Client identifier:", " my-app ");
    EXPECT_EQ(settings().value(UserSettings::supabaseClientID), "my-app");
    enter("API address:", "");
    EXPECT_EQ(control<QLineEdit>("API address:")->text(), "https://api.supabase.com");

    typeOver("Client secret:", "hush");
    openPane();
    EXPECT_EQ(secret(), "hush");
    EXPECT_TRUE(eventually([this] { return control<QLineEdit>("Client secret:")->text() == "hush"; }));
    enter("Client secret:", "");
    EXPECT_EQ(secret(), std::nullopt);

    wait(keychainSave("hush", "cloud.supabase.client-secret"));
    KeyRing::lock();
    openPane();
    ASSERT_TRUE(eventually([this] { return control<QLineEdit>("Client secret:")->isEnabled(); }));
    EXPECT_EQ(control<QLineEdit>("Client secret:")->placeholderText(), "Saved in the locked key ring");
    enter("Client secret:", "other");
    EXPECT_TRUE(comesToSay("The client secret was not saved"));
    EXPECT_EQ(control<QLineEdit>("Client secret:")->text(), "");
}

}
