#include "SidebarTest.h"

#include "support/KeyRing.h"

#include <QHBoxLayout>

SidebarTest::SidebarTest()
{
    tree = sidebar->findChild<QTreeView *>("schemaTree");
    sidebar->setFixedWidth(256);
    auto *layout = new QHBoxLayout(&window);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(sidebar);
    layout->addStretch();
    showAndActivate(&window, 640, 760);
}

Connection SidebarTest::save(TestDatabase database, const QString &name)
{
    database.connection.name = name;
    if (!database.password.isEmpty()) {
        KeyRing::use();
        wait(ConnectionSecrets::store(database.connection, { .password = database.password }));
    }
    manager.saveConnection(database.connection);
    return database.connection;
}

void SidebarTest::connectTo(const Connection &connection)
{
    const auto &connected = record(brindleConnected);
    const auto &failures = record(brindleConnectionFailed);
    sidebar->connectTo(connection);
    if (!eventually([&] { return !connected.isEmpty() || !failures.isEmpty(); }) || connected.isEmpty())
        throw Error("Not connected: " + failures.value(0).error);
}
