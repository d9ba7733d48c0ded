// What comes before the server: a name server and a key ring that do not answer.

#include "connections/ConnectionManager.h"
#include "model/UserSettings.h"
#include "support/KeyRing.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"

#include <dlfcn.h>
#include <netdb.h>

namespace {

constexpr auto silentName = "silent.test";
std::atomic<bool> isNameServerSilent = false;
std::atomic<int> waitingLookUps = 0;

class SlowConnect : public testing::Test {
protected:
    SlowConnect() { isNameServerSilent = true; }
    ~SlowConnect() override
    {
        isNameServerSilent = false;
        isNameServerSilent.notify_all();
        KeyRing::stop();
    }

    /// Neither may wait for what is silent, which stays so until the test is over.
    void expectEndByStopAndByTime(const Connection &connection, const std::function<bool()> &isWaiting,
                                  const std::string &complaint)
    {
        settings().setValue(UserSettings::connectionTimeoutSeconds, 3600);
        std::stop_source stop;
        auto attempt = m_manager.connect(connection, { .stop = stop.get_token() });
        ASSERT_TRUE(eventually(isWaiting));
        stop.request_stop();
        const QDeadlineTimer wellBeforeTheBusGivesUp(std::chrono::seconds(20));
        EXPECT_THAT([&] { wait(std::move(attempt)); },
                    testing::Throws<Error>(testing::Property(&Error::isCancellation, true)));
        EXPECT_FALSE(wellBeforeTheBusGivesUp.hasExpired());

        settings().setValue(UserSettings::connectionTimeoutSeconds, 2);
        EXPECT_THAT(failureOf([&] { wait(m_manager.connect(connection)); }).toStdString(),
                    testing::ContainsRegex(complaint));
    }

    ConnectionManager m_manager;
};

}

/// Takes the place of the C library's, for the client libraries too.
extern "C" int getaddrinfo(const char *name, const char *service, const addrinfo *wanted, addrinfo **found)
{
    if (qstrcmp(name, silentName) != 0)
        return reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"))(name, service, wanted, found);
    ++waitingLookUps;
    isNameServerSilent.wait(true);
    return EAI_AGAIN;
}

TEST_F(SlowConnect, StopAndTheTimeLimitCoverTheLookUpOfAName)
{
    using enum DatabaseType;
    const std::pair<Connection, std::string> cases[] {
        { { .type = postgresql, .host = silentName, .port = 1 }, "resolve silent.test: The look-up timed out" },
        { { .type = mysql, .host = silentName, .port = 1 }, "resolve silent.test: The look-up timed out" },
        { { .type = mysql, .host = silentName, .port = 1, .sslMode = SSLMode::disable }, "The look-up timed out" },
        { { .type = mongodb, .host = silentName, .port = 1 }, "The connection attempt timed out" },
        { { .type = postgresql,
            .host = "db",
            .port = 1,
            .sshConfig = SSHConfig { .host = silentName, .user = "ada", .authMethod = SSHAuthMethod::password } },
          "Cannot reach SSH server: .*silent.test" },
    };
    KeyRing::use();
    for (const auto &[connection, complaint] : cases) {
        SCOPED_TRACE(complaint);
        wait(ConnectionSecrets::store(connection, { "password", "password" }));
        waitingLookUps = 0;
        expectEndByStopAndByTime(connection, [] { return waitingLookUps > 0; }, complaint);
    }
}

TEST_F(SlowConnect, StopAndTheTimeLimitCoverAFrozenKeyRing)
{
    KeyRing::use();
    KeyRing::freeze();
    const TestDatabase database = PostgreSQLServer::createDatabase();
    expectEndByStopAndByTime(database.connection, [] { return true; }, "key ring does not answer");

    settings().remove(UserSettings::connectionTimeoutSeconds);
    wait(m_manager.connect(database.connection, { { database.password } }));
    EXPECT_TRUE(m_manager.activeConnection());
}
