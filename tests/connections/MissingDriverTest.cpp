#include "connections/ConnectionSession.h"
#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QScopeGuard>

TEST(MissingDriver, FailsEachConnectWithTheLibrarysNameAndHarmsNothingElse)
{
    const QMap<DatabaseType, QString> drivers { { DatabaseType::postgresql, "libpq.so.5" },
                                                { DatabaseType::mysql, "libmariadb.so.3" },
                                                { DatabaseType::mongodb, "libmongoc-1.0.so.0" } };
    const QString damaged = TestRun::makeFolder();
    for (const QString &library : drivers)
        writeFileAtomically(damaged + '/' + library, "");
    const auto restore = qScopeGuard([before = qgetenv("LD_LIBRARY_PATH")] { qputenv("LD_LIBRARY_PATH", before); });
    qputenv("LD_LIBRARY_PATH", damaged.toUtf8());

    const auto connectToEach = [&drivers] {
        SSHTunnelManager tunnels;
        for (const DatabaseType type : drivers.keys() + drivers.keys()) {
            const Connection connection { .type = type, .host = "127.0.0.1", .port = 1, .database = "shop" };
            const QString failure = failureOf([&] { wait(ConnectionSession::open(&tunnels, connection, {})); });
            if (!failure.contains("This needs the library " + drivers[type]))
                qFatal("Not what was expected: %s", qUtf8Printable(failure));
        }
        _exit(0);
    };
    // In a process of its own, which has loaded no driver yet.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(connectToEach(), testing::ExitedWithCode(0), "");
}
