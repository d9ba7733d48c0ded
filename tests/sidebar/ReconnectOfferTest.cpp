#include "sidebar/ReconnectOffer.h"

#include "connections/ConnectionManager.h"
#include "support/PostgreSQLServer.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QSignalSpy>

TEST(ReconnectOffer, ALostSessionComesBackAsStrictAsItWas)
{
    const TestDatabase database = PostgreSQLServer::startWithTLS(Certificates::Kind::untrusted);
    ConnectionManager manager;
    manager.saveConnection(database.connection);
    Connection strict = database.connection;
    strict.sslMode = SSLMode::require;
    wait(manager.connect(strict, { { database.password } }));
    ReconnectOffer offer(manager);
    const QSignalSpy accepted(&offer, &ReconnectOffer::accepted);

    PostgreSQLServer::query(database,
                            "SELECT pg_terminate_backend(pid) FROM pg_stat_activity "
                            "WHERE backend_type = 'client backend' AND pid <> pg_backend_pid()");
    ASSERT_TRUE(eventually([&] { return manager.isSessionLost(); }));
    clickButton(&offer, "&Reconnect");
    ASSERT_EQ(accepted.size(), 1);
    EXPECT_EQ(accepted[0][0].value<Connection>().sslMode, SSLMode::require);
    EXPECT_EQ(manager.connections()[0].sslMode, SSLMode::disable);
}
