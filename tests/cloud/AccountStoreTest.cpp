#include "CloudTest.h"
#include "model/UserSettings.h"
#include "support/HttpServer.h"
#include "ui/overlays/Sheet.h"

using enum CloudAccountStatus;
using testing::HasSubstr;

namespace {

class AccountStore : public CloudTest {
protected:
    void SetUp() override { start(); }

    /// From now on this server is the API.
    static void use(const HttpServer &api) { settings().setValue(UserSettings::supabaseAPIAddress, api.url("/")); }

    bool hasSecret(const QString &name) const { return wait(keychainContains(secretName(id, name))); }

    CloudService service;
    const QUuid id = CloudService::saveLinkedAccount();
};

TEST_F(AccountStore, RenewsAnExpiredTokenOnceForTwoRequests)
{
    EXPECT_EQ(service.requests(), QStringList());
    store->refresh(id);
    EXPECT_EQ(refresh(), connected);
    EXPECT_EQ(refresh(), connected);
    store->refreshIfUnknown(id);
    EXPECT_EQ(account().status, connected);
    const QStringList listing { "/v1/projects", "/v1/organizations/org1",
                                "/v1/projects/blogref/config/database/pooler" };
    EXPECT_EQ(service.requests(), QStringList("/v1/oauth/token") + listing + listing);
}

TEST_F(AccountStore, MakesConnectionParametersOfTheListedProjects)
{
    service.setProjects(R"([
        {"id": "a", "name": "pooled", "region": "us-east-1", "database": {"host": "h"}, "organization_id": "org1"},
        {"id": "b", "name": "direct", "region": null, "database": {"host": "h"}, "organization_id": "../projects"},
        {"id": "c", "name": "bare"},
        {"id": "a", "name": "again"}])");
    ASSERT_EQ(refresh(), connected);
    QStringList listed;
    for (const CloudProject &each : QList(*store->projects(id)))
        listed << each.qualifiedName() + ' ' + each.connectionString();
    EXPECT_EQ(listed,
              QStringList({
                  "Acme / pooled postgresql://postgres.a:****@aws-0-us-east-1.pooler.supabase.com:5432/postgres"
                  "?sslmode=require",
                  "direct postgresql://postgres:****@h:5432/postgres?sslmode=require",
                  "bare postgresql://postgres:****@db.c.supabase.co:5432/postgres?sslmode=require",
              }));
    EXPECT_TRUE(service.requests().contains("/v1/organizations/..%2Fprojects"));
}

TEST_F(AccountStore, SaysWhyARefreshFailedAndKeepsWhatItHad)
{
    ASSERT_EQ(refresh(), connected);
    HttpServer failing;
    failing.replyWith({ .status = 500 });
    const std::pair<std::function<void()>, const char *> cases[] {
        { [this] { service.setProjects("{}"); }, "Supabase projects parse: " },
        { [this] { service.stop(); }, "Could not reach 127.0.0.1" },
        { [&] { use(failing); }, "Supabase did not list the projects (HTTP 500)." },
        { KeyRing::lock, "The key ring is locked." },
    };
    for (const auto &[spoil, reason] : cases) {
        spoil();
        EXPECT_EQ(refresh(), syncFailed);
        EXPECT_THAT(store->refreshFailure(id).toStdString(), HasSubstr(reason));
        EXPECT_EQ(store->projects(id)->size(), 2);
        EXPECT_TRUE(hasSecret("tokens"));
    }
}

TEST_F(AccountStore, NeedsANewSignInWithoutReadableTokens)
{
    ASSERT_EQ(refresh(), connected);
    HttpServer refusing;
    refusing.replyWith({ .status = 401 });
    use(refusing);
    EXPECT_EQ(refresh(), needsReauth);
    wait(keychainSave("{}", secretName(id, "tokens")));
    EXPECT_EQ(refresh(), needsReauth);
    wait(keychainDelete(secretName(id, "tokens")));
    EXPECT_EQ(refresh(), needsReauth);
    start();
    store->refreshIfUnknown(id);
    EXPECT_EQ(account().status, needsReauth);
}

TEST_F(AccountStore, SendsSecretsEncodedAndLogsNone)
{
    HttpServer api;
    api.replyWith({ .body = "old+refresh is unknown to a&b", .status = 401 });
    use(api);
    wait(keychainSave("a&b", "cloud.supabase.client-secret"));
    static QString log;
    const auto writeLog
        = qInstallMessageHandler([](QtMsgType, const QMessageLogContext &, const QString &line) { log += line; });
    EXPECT_EQ(refresh(), needsReauth);
    qInstallMessageHandler(writeLog);
    wait(keychainDelete("cloud.supabase.client-secret"));

    EXPECT_EQ(api.requests().at(0).body,
              "grant_type=refresh_token&refresh_token=old%2Brefresh&client_id=brindle-tests&client_secret=a%26b");
    EXPECT_THAT(log.toStdString(), HasSubstr("refresh failed: HTTP 401 body=[REDACTED] is unknown to [REDACTED]"));
}

TEST_F(AccountStore, LeavesNothingInTheKeyRingAfterADisconnect)
{
    const QString otherAccounts = secretName(QUuid::createUuid(), "tokens");
    wait(keychainSave("kept", otherAccounts));
    wait(keychainSave("sesame", secretName(id, "dbpassword.unlisted")));
    store->refresh(id);
    const auto disconnecting = store->disconnectAccount(id);
    wait(store->savePassword({ .id = "late", .accountID = id }, "sesame"));
    ASSERT_TRUE(eventually([&] { return disconnecting.isReady(); }));

    for (const char *name : { "tokens", "dbpassword.unlisted", "dbpassword.late" })
        EXPECT_FALSE(hasSecret(name)) << name;
    EXPECT_TRUE(wait(keychainContains(otherAccounts)));
    start();
    EXPECT_TRUE(store->accounts().isEmpty());
}

TEST_F(AccountStore, StaysLinkedWhileTheKeyRingIsLocked)
{
    KeyRing::lock();
    actions->disconnectAccount(id);
    EXPECT_EQ(takeAlert(),
              "Could not disconnect the account: Could not delete from the key ring: The key ring is locked");
    start();
    EXPECT_EQ(store->accounts().size(), 1);
}

TEST_F(AccountStore, LeavesTheListWithoutAKeyRingOnceTheUserAgrees)
{
    KeyRing::stop();
    for (const char *answer : { "Cancel", "Remove Account" }) {
        EXPECT_EQ(store->accounts().size(), 1);
        actions->disconnectAccount(id);
        ASSERT_TRUE(comesToSay("This desktop has no key ring."));
        clickButton(waitForSheet(), answer);
        ASSERT_TRUE(eventually([this] { return !window->findChild<Sheet *>(); }));
    }
    start();
    EXPECT_TRUE(store->accounts().isEmpty());
}

TEST_F(AccountStore, RecoversFromARefreshThatNeverEndedAndKeepsADamagedFile)
{
    CloudService::saveLinkedAccount("refreshing");
    start();
    EXPECT_EQ(account().status, syncFailed);
    EXPECT_EQ(refresh(), connected);

    CloudService::saveLinkedAccount("unheard-of");
    const auto damaged = readFile(accountsFile());
    start();
    EXPECT_TRUE(store->accounts().isEmpty());
    wait(store->disconnectAccount(id));
    EXPECT_EQ(readFile(accountsFile() + ".unreadable"), damaged);
}

}
