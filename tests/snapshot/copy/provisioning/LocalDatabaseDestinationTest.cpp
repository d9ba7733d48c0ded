/*
 * Checks copies that are made as new databases on a local PostgreSQL server. Destinations are
 * provisioned, registered with a ConnectionManager, then deleted or discarded, and the server's
 * list of databases is compared with the one taken before the test. Much of the work concerns
 * interruption: a full disk, a stop request, a silent server or a program that ended before
 * registering its copy. Ownership is tested from the other side, with databases that must survive
 * although an edited record points at them.
 */
#include "snapshot/copy/provisioning/LocalDatabaseDestination.h"

#include "support/SnapshotDestinations.h"
#include "platform/Keychain.h"
#include "connections/ConnectionManager.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"
#include "snapshot/copy/provisioning/ManagedSnapshots.h"
#include "snapshot/copy/provisioning/ServerProbes.h"
#include "snapshot/copy/provisioning/UnfinishedSnapshots.h"
#include "support/CuttingRelay.h"
#include "support/FullDisk.h"
#include "support/KeyRing.h"

using PostgreSQLServer::query;
using testing::HasSubstr;
using Failure = LocalSnapshotProvisioningError;

namespace {

struct LocalDatabaseDestination : testing::Test {
    // The names are sorted inside the aggregate, so two results can be compared as plain strings.
    QString databases() const
    {
        return query(server, "SELECT string_agg(datname, ' ' ORDER BY datname) FROM pg_database");
    }

    const TestDatabase server = PostgreSQLServer::createDatabaseOnSecondServer();
    // Members are initialised in the order of declaration, and databases() queries server, so this
    // field has to stay below it.
    const QString before = databases();
};

}

TEST_F(LocalDatabaseDestination, IsSavedWithItsPasswordAndDeletedEvenWhileInUse)
{
    KeyRing::use();
    ConnectionManager manager;
    const auto destination = newDatabaseOn(server);
    EXPECT_EQ(destination.connection.environment, ConnectionEnvironment::local);
    EXPECT_EQ(destination.metadata().parentConnectionID, server.connection.id);
    {
        // The inner block ends the disk shortage before the second attempt. The password must be
        // gone after the failure, or the key ring would hold a secret for a connection that was
        // never saved.
        const FullDisk full;
        EXPECT_THROW(wait(registerProvisionedDestination(destination, &manager)), FileError);
    }
    EXPECT_FALSE(wait(ConnectionSecrets::read(destination.connection)).password);

    wait(registerProvisionedDestination(destination, &manager));
    wait(manager.connect(manager.connections().at(0)));
    // This session stays open through the deletion below, whereas the manager's own connection is
    // closed first. The drop therefore has to cope with a database in use.
    const auto other = PostgreSQLServer::connectedEngine({ destination.connection, destination.password });
    EXPECT_EQ(wait(fetchPostgreSQLMajorVersion(other)), installedMajorVersion());
    EXPECT_EQ(wait(fetchInstalledExtensions(other)), QSet<QString> { "plpgsql" });
    wait(manager.disconnect());

    // The comment on the database serves as proof of ownership. A different text means that
    // somebody has claimed it, so deletion throws and the connection stays saved.
    queryIn(destination, "COMMENT ON DATABASE " + destination.connection.database + " IS 'mine now'");
    EXPECT_THROW(wait(deleteManagedSnapshotConnection(destination.connection, &manager)), ResourceOwnershipUnverified);
    EXPECT_EQ(manager.connections().size(), 1);

    // Without a comment, its name and its owner are the proof.
    queryIn(destination, "COMMENT ON DATABASE " + destination.connection.database + " IS NULL");
    // Deleting the snapshot also clears this key from the keychain, although the destination made
    // here never used that name.
    const QString keyOfAnEarlierCopy = "brindle.local-snapshot.transform-key.1";
    wait(keychainSave("key", keyOfAnEarlierCopy));
    wait(deleteManagedSnapshotConnection(destination.connection, &manager));
    EXPECT_FALSE(wait(keychainContains(keyOfAnEarlierCopy)));
    // The password is polled for, as it may still be present for a moment when the deletion
    // returns.
    EXPECT_TRUE(eventually([&] { return !wait(ConnectionSecrets::read(destination.connection)).password; }));
    EXPECT_EQ(databases(), before);
    EXPECT_TRUE(manager.connections().isEmpty());
    // Discarding a destination whose database is already gone must succeed quietly.
    wait(discardProvisionedDestination(destination));
}

TEST_F(LocalDatabaseDestination, IsDeletedWhileTheServerVacuumsThereAlsoWithoutASuperusersRights)
{
    // ALTER SYSTEM cannot run inside a transaction block, so each statement is sent by itself, and
    // the reload makes the setting take effect. It applies to the whole server, which is why the
    // test resets it at the end.
    const auto setUp = [this](const QString &change) {
        query(server, "ALTER SYSTEM " + change);
        query(server, "SELECT pg_reload_conf()");
    };
    setUp("SET autovacuum_naptime = 1");
    query(server, "CREATE ROLE developer CREATEDB LOGIN PASSWORD 'secret'");
    TestDatabase login = server;
    login.connection.user = "developer";
    const auto destination = newDatabaseOn(login);
    // The zero threshold lets the inserted rows attract autovacuum, and the long delay with a cost
    // limit of 1 makes the worker sleep so often that it is still there when the database is
    // dropped.
    queryIn(destination, R"(CREATE TABLE t WITH (autovacuum_vacuum_cost_delay = 100, autovacuum_vacuum_cost_limit = 1,
        autovacuum_vacuum_insert_threshold = 0) AS SELECT generate_series(1, 99999))");
    const auto visitor = PostgreSQLServer::connectedEngine({ destination.connection, destination.password });
    EXPECT_TRUE(eventually([&] {
        return query(server,
                     "SELECT count(*) FROM pg_stat_activity WHERE backend_type = 'autovacuum worker' AND datname = '"
                         + destination.connection.database + "'")
            == "1";
    }));
    wait(discardProvisionedDestination(destination));
    EXPECT_EQ(databases(), before);
    // PostgreSQL refuses to drop a role that still owns a database, so this has to follow the
    // discard.
    query(server, "DROP ROLE developer");
    setUp("RESET autovacuum_naptime");
}

TEST_F(LocalDatabaseDestination, WhatAKilledProgramHasLeftIsDroppedTheNextTime)
{
    KeyRing::use();
    ConnectionManager manager;
    // The clean-up below is handed saved connections and no passwords, so the server must be among
    // them and its password in the key ring.
    manager.saveConnection(server.connection);
    wait(ConnectionSecrets::store(server.connection, { server.password }));
    newDatabaseOn(server); // and nobody registers or discards it
    const auto finished = newDatabaseOn(server);
    wait(registerProvisionedDestination(finished, &manager));

    // Two databases were added and the abandoned one goes, which leaves one more than before. The
    // second round shows that repeating the clean-up does not take the registered copy.
    for (int time = 0; time < 2; ++time) {
        wait(dropUnfinishedSnapshots(manager.connections()));
        EXPECT_EQ(databases().split(' ').size(), before.split(' ').size() + 1);
        EXPECT_THAT(databases().toStdString(), HasSubstr(finished.connection.database.toStdString()));
    }
}

TEST_F(LocalDatabaseDestination, NoOtherDatabaseIsDroppedInItsPlace)
{
    const auto destination = newDatabaseOn(server), neighbour = newDatabaseOn(server);
    // The record keeps its own metadata but names another database. The neighbour is the harder
    // case: it is a genuine snapshot with proof of its own, just not the proof that belongs to
    // this record.
    for (const QString &database : { server.connection.database, neighbour.connection.database }) {
        ProvisionedSnapshotDestination edited = destination;
        edited.connection.database = database;
        EXPECT_THAT(failureOf([&] { wait(discardProvisionedDestination(edited)); }).toStdString(),
                    HasSubstr("refused to modify local PostgreSQL database " + database.toStdString()));
    }
    wait(discardProvisionedDestination(destination));
    wait(discardProvisionedDestination(neighbour));
    EXPECT_EQ(databases(), before);
}

TEST_F(LocalDatabaseDestination, ARefusalSaysWhatStandsInTheWayAndLeavesNothing)
{
    const int major = installedMajorVersion();
    // Each call alters a fresh copy of a working connection, so one refusal cannot cause the next.
    // The low default source version keeps the version check out of the way.
    const auto refusal = [this](const std::function<void(Connection &)> &change, int sourceMajor = 10,
                                const QSet<QString> &extensions = {}) {
        Connection connection = server.connection;
        change(connection);
        return failureOf([&] {
            wait(provisionLocalDatabaseDestination({}, sourceMajor, extensions, connection, server.password, "Copy"));
        });
    };
    const QString invalid = Failure::invalidLocalServer().message();
    EXPECT_EQ(refusal([](Connection &it) { it.environment = ConnectionEnvironment::staging; }), invalid);
    EXPECT_EQ(refusal([](Connection &it) { it.isReadOnly = true; }), invalid);
    EXPECT_EQ(refusal([](Connection &it) { it.host = "127.0.0.2"; }), invalid);
    EXPECT_EQ(refusal([](Connection &it) { it.sshConfig.emplace(); }), invalid);
    EXPECT_THAT(refusal([](Connection &) { }, 99).toStdString(),
                HasSubstr("is version " + std::to_string(major) + ", older than the source version 99"));
    // The missing extensions are sorted. Since citext would fall between the two names, its
    // absence from the text shows that available extensions are not reported.
    EXPECT_THAT(refusal([](Connection &) { }, major, { "zebra", "citext", "aardvark" }).toStdString(),
                HasSubstr("required extensions: aardvark, zebra. "));
    query(server, "CREATE ROLE guest LOGIN PASSWORD 'secret'");
    EXPECT_THAT(refusal([](Connection &it) { it.user = "guest"; }).toStdString(),
                HasSubstr("permission denied to create database"));
    // Roles belong to the whole server, and the comparison of databases below would not notice one
    // left behind.
    query(server, "DROP ROLE guest");
    EXPECT_EQ(databases(), before);
}

TEST_F(LocalDatabaseDestination, AStopWhileItIsCreatedLeavesNothing)
{
    // CREATE DATABASE waits for a few seconds while somebody is in its template.
    TestDatabase pattern = server;
    pattern.connection.database = "template1";
    auto visitor = PostgreSQLServer::connectedEngine(pattern);
    std::stop_source stop;
    auto provisioning
        = provisionLocalDatabaseDestination({}, 10, {}, server.connection, server.password, "Copy", stop.get_token());
    // The pattern is anchored at the start of the statement, so this query, which begins with
    // SELECT, does not count itself.
    ASSERT_TRUE(eventually([this] {
        return query(server, "SELECT count(*) FROM pg_stat_activity WHERE query LIKE 'CREATE DATABASE \"%'") == "1";
    }));
    // The order matters: the stop is requested while CREATE DATABASE is still blocked, and then
    // the visitor leaves so that the server is free to go on. Whatever it creates after that must
    // not remain.
    stop.request_stop();
    visitor.reset();
    EXPECT_THROW(wait(std::move(provisioning)), UserCancelled);
    EXPECT_EQ(databases(), before);
}

TEST_F(LocalDatabaseDestination, AStopLeavesAServerThatHasFallenSilentAndTheDatabaseIsDroppedTheNextTime)
{
    KeyRing::use();
    CuttingRelay relay(server.connection.port);
    Connection relayed = server.connection;
    relayed.port = relay.port();
    wait(ConnectionSecrets::store(relayed, { server.password }));
    // The relay withholds the answer to CREATE DATABASE, so the client cannot tell whether it
    // succeeded.
    relay.cutAt("CREATE DATABASE", CuttingRelay::LastWord::unanswered);
    std::stop_source stop;
    auto provisioning
        = provisionLocalDatabaseDestination({}, 10, {}, relayed, server.password, "Copy", stop.get_token());
    ASSERT_TRUE(eventually([&relay] { return relay.hasCut(); }));
    // This looks at the server directly, not through the relay, and confirms that the database
    // exists before the stop. Otherwise there would be nothing for the later clean-up to drop.
    ASSERT_TRUE(eventually([this] { return databases() != before; }));
    stop.request_stop();
    EXPECT_THROW(wait(std::move(provisioning)), UserCancelled);

    // The cancelled call returned no destination, so the clean-up has to find the database from
    // the server connection alone.
    wait(dropUnfinishedSnapshots({ relayed }));
    EXPECT_EQ(databases(), before);
}
