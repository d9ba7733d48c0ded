/*
 * Takes the Supabase sign-in from the click to the linked account, against a CloudService on this
 * machine and a Browser that stands in for the user's. startCloudLink opens a page, the test takes
 * it, and a visit to the redirect address on it brings the answer back to a port on which the app
 * listens. What follows is asynchronous, so the tests wait for the sheet to go or for an alert
 * before they look at the account store, the key ring or the service's request counts.
 */
#include "CloudTest.h"
#include "model/NotificationNames.h"
#include "model/UserSettings.h"
#include "support/Browser.h"
#include "support/FullDisk.h"

#include <QSignalSpy>
#include <QTcpServer>
#include <QTcpSocket>
#include <QUrlQuery>

using testing::HasSubstr;

namespace {

class SignIn : public CloudTest {
protected:
    void SetUp() override { start(); }

    void link()
    {
        actions->startCloudLink(false);
        // "Authorized" means only that the answer came in. The tokens and the account are saved
        // after that and may still fail, so callers go on to wait for comesToRest() or an alert.
        EXPECT_THAT(browser.signIn().toStdString(), HasSubstr("Authorized"));
    }

    [[nodiscard]] bool comesToRest() const
    {
        return eventually([] { return !frontSheet(); });
    }

    // The redirect address carries the port that the app chose for this sign-in.
    static QUrl callbackOf(const QUrl &page) { return QUrlQuery(page).queryItemValue("redirect_uri"); }

    static bool answers(const QString &address, int port)
    {
        QTcpSocket socket;
        socket.connectToHost(address, quint16(port));
        // A refused connection comes back as false at once, while a silent address would hold the
        // test for Qt's default of 30 seconds.
        return socket.waitForConnected();
    }

    CloudService service;
    Browser browser;
};

TEST_F(SignIn, LeadsFromTheClickToTheProjectsAndLastsOverARestart)
{
    notifications().post(brindleStartCloudLink, { "neon" });
    // A provider other than Supabase opens no sheet, so the next post starts from a clean window.
    EXPECT_FALSE(frontSheet());
    notifications().post(brindleStartCloudLink, { "supabase" });
    const QUrl page = browser.takePage();
    // endsWith also shows that nothing follows the scope in a first link. A reconnect ends in
    // "&prompt=login" instead.
    EXPECT_TRUE(page.query().endsWith("&scope=projects:read+database:read+organizations:read")) << page.query();
    EXPECT_TRUE(comesToSay("Waiting for the browser…"));
    savePictures(&*window, "cloud-waiting");
    window->setAttribute(Qt::WA_KeyboardFocusChange);
    // Somebody who starts the link with Return may press it twice. The second press must not land
    // on a button that cancels the waiting sheet.
    QTest::keyClick(window->windowHandle(), Qt::Key_Return);
    EXPECT_TRUE(frontSheet()) << "the second of two Returns cancels nothing";
    EXPECT_THAT(Browser::visit(Browser::redirectOf(page)).toStdString(), HasSubstr("Authorized"));
    ASSERT_TRUE(comesToRest());

    ASSERT_EQ(store->accounts().size(), 1);
    EXPECT_EQ(account().userEmail, "acme@supabase");
    EXPECT_EQ(project(0).qualifiedName(), "Acme / shop");
    EXPECT_EQ(project(1).qualifiedName(), "Acme / blog");
    // The listener is gone once the answer has been taken.
    EXPECT_FALSE(answers("127.0.0.1", callbackOf(page).port()));

    // Both tokens lie in one JSON value in the key ring, filed under the account's id. The
    // accounts file must hold neither.
    const Json tokens = parseJson(wait(keychainRead(secretName(account().id, "tokens")))->toUtf8());
    for (const char *key : { "accessToken", "refreshToken" })
        EXPECT_FALSE(readFile(accountsFile())->contains(tokens.at(key).get<QString>().toUtf8()));

    // Stands for a restart: the account comes back from what was saved, but its projects are
    // unknown until a refresh.
    start();
    EXPECT_EQ(account().userDisplayName, "Acme");
    EXPECT_FALSE(store->projects(account().id));
    EXPECT_EQ(refresh(), CloudAccountStatus::connected);
    EXPECT_EQ(service.requests().count("/v1/oauth/token"), 1) << "the tokens are still good";
}

TEST_F(SignIn, ListensOnLoopbackOnlyAndAvoidsPortsThatOthersHold)
{
    QTcpServer others[4];
    // 54897 is taken on IPv4 and 54898 on IPv6. A port has to be free on both, so the first
    // candidate is 54899, or 54898 on a machine without IPv6. EXPECT_GE leaves room for a port
    // that another program holds.
    others[0].listen(QHostAddress::LocalHost, 54897);
    const bool hasIPv6 = others[1].listen(QHostAddress::LocalHostIPv6, 54898);
    actions->startCloudLink(false);
    const int port = callbackOf(browser.takePage()).port();
    EXPECT_GE(port, hasIPv6 ? 54899 : 54898);
    EXPECT_TRUE(answers("127.0.0.1", port));
    EXPECT_EQ(answers("::1", port), hasIPv6);
    EXPECT_FALSE(answers("127.0.0.2", port)) << "as a listener on all addresses would";

    clickButton(&*window, "Cancel");
    // The port must be free again before the loop below can occupy it.
    ASSERT_TRUE(eventually([port] { return !answers("127.0.0.1", port); }));
    EXPECT_FALSE(frontSheet()) << "a cancel is no failure";

    // others[0] still holds 54897, and indexes 1 to 3 take 54898 to 54900. Closing comes first
    // because others[1] is listening already, on IPv6.
    for (int index = 1; index < 4; ++index) {
        others[index].close();
        others[index].listen(QHostAddress::LocalHost, quint16(54897 + index));
    }
    actions->startCloudLink(false);
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("Ports 54897 to 54900 are in use."));
    EXPECT_FALSE(browser.hasPage());
}

TEST_F(SignIn, SaysWhatWasWrongWithTheBrowsersAnswer)
{
    // Each row spoils a good redirect address with a regular expression; "state=." for instance
    // turns state=abc into state=!bc. A wrong state still gets the page "Authorized", as the
    // mismatch shows up only in the app. The forged code is the one row that reaches the token
    // endpoint, and it stands last because the request count is not reset between rows.
    const struct {
        QString pattern, replacement, heading, alert;
        int tokenRequests = 0;
    } cases[] {
        { "state=.", "state=!", "Authorized", "The browser's answer does not belong to this sign-in. Try again." },
        { "&state=.*", "", "Authorized", "The browser's answer does not belong to this sign-in. Try again." },
        { "code=[^&]*", "error=access_denied", "OAuth callback error", "Supabase did not grant access." },
        { "/callback", "/other", "OAuth callback error", "The browser gave no usable answer. Try again." },
        { "code=[^&]*", "code=forged", "Authorized", "Supabase refused the sign-in (HTTP 400).", 1 },
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.replacement);
        actions->startCloudLink(false);
        QString answer = Browser::redirectOf(browser.takePage()).toString();
        answer.replace(QRegularExpression(each.pattern), each.replacement);
        EXPECT_TRUE(Browser::visit(answer).contains("<h1>" + each.heading));
        EXPECT_EQ(takeAlert(), "Could not link Supabase: " + each.alert);
        EXPECT_EQ(service.requests().count("/v1/oauth/token"), each.tokenRequests);
        EXPECT_TRUE(store->accounts().isEmpty());
    }
}

TEST_F(SignIn, OpensNoBrowserWhenItCouldNotSucceed)
{
    // The obstacles add up: nothing here undoes the first before the second, whose alert must
    // still be about the address.
    const std::pair<std::function<void()>, const char *> cases[] {
        { KeyRing::stop, "This desktop has no key ring" },
        { [] { settings().setValue(UserSettings::supabaseAPIAddress, "http://api.example.test"); },
          "must begin with https://" },
    };
    for (const auto &[spoil, alert] : cases) {
        spoil();
        actions->startCloudLink(false);
        EXPECT_THAT(takeAlert().toStdString(), HasSubstr(alert));
        EXPECT_FALSE(browser.hasPage());
    }

    settings().remove(UserSettings::supabaseClientID);
    // The spy counts from its construction on, so it has to exist before the link starts. A
    // missing client ID is announced by this signal, not by an alert.
    const QSignalSpy applicationNeeded(actions, &CloudActions::applicationNeeded);
    actions->startCloudLink(false);
    EXPECT_EQ(applicationNeeded.size(), 1);
    EXPECT_FALSE(browser.hasPage());
}

TEST_F(SignIn, LinksNothingWhileOfflineOrWithALockedKeyRing)
{
    KeyRing::lock();
    link();
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("Could not save in the key ring"));

    KeyRing::use();
    actions->startCloudLink(false);
    const QUrl answer = Browser::redirectOf(browser.takePage());
    // Stopping the service after the page was taken makes the exchange of the code for tokens the
    // step that fails.
    service.stop();
    Browser::visit(answer);
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("Could not reach 127.0.0.1"));
    EXPECT_TRUE(store->accounts().isEmpty());
}

TEST_F(SignIn, SaysWhenTheAccountCouldNotBeSaved)
{
    const FullDisk fullDisk;
    link();
    EXPECT_THAT(takeAlert().toStdString(), HasSubstr("Could not save the cloud accounts"));
    // The account stays in the list although its file could not be written.
    EXPECT_EQ(store->accounts().size(), 1);
}

TEST_F(SignIn, LinksAnAccountOnce)
{
    actions->startCloudLink(false);
    const QUrl abandoned = browser.takePage();
    link();
    ASSERT_TRUE(comesToRest());
    // The second sign-in ended the first, so nobody answers at the abandoned address.
    EXPECT_EQ(Browser::visit(Browser::redirectOf(abandoned)), "");

    link();
    EXPECT_EQ(takeAlert(),
              "Already linked: acme@supabase is already linked. Refresh it from the sidebar or Settings instead.");
    EXPECT_EQ(store->accounts().size(), 1);
}

TEST_F(SignIn, ReconnectsAnAccountWhoseTokenIsDeadAndKeepsItsPasswords)
{
    // SetUp() has already started the app without this account, hence the second start() below,
    // after the account, its password and the dead tokens are in place.
    const QUuid id = CloudService::saveLinkedAccount();
    wait(keychainSave("sesame", secretName(id, "dbpassword.shopref")));
    service.revokeTokens();
    start();
    EXPECT_EQ(refresh(), CloudAccountStatus::needsReauth);

    actions->startCloudLink(true);
    const QUrl page = browser.takePage();
    EXPECT_TRUE(page.query().endsWith("&prompt=login"));
    Browser::visit(Browser::redirectOf(page));
    ASSERT_TRUE(comesToRest());
    ASSERT_EQ(store->accounts().size(), 1);
    // The id must survive, because saved database passwords are filed under it. A new id would
    // orphan the one for "shopref".
    EXPECT_EQ(account().id, id);
    EXPECT_EQ(store->refreshFailure(id), "");
    EXPECT_TRUE(eventually([this] { return store->hasSavedPassword(project(0)); }));
    EXPECT_FALSE(store->hasSavedPassword(project(1)));
    EXPECT_EQ(refresh(), CloudAccountStatus::connected);
}

}
