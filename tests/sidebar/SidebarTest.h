#pragma once

#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "sidebar/SidebarContainerViewController.h"
#include "support/OutlineUser.h"
#include "support/TestDatabase.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QLineEdit>

/// The real sidebar at the left of an otherwise empty window, used as a user would.
class SidebarTest : public testing::Test, protected OutlineUser {
protected:
    SidebarTest();

    /// With its password.
    Connection save(TestDatabase database, const QString &name);
    /// Returns when the sidebar has announced the connection.
    void connectTo(const Connection &connection);

    /// Collects what is posted under this name from now on.
    template <typename Payload> const QList<Payload> &record(const NotificationName<Payload> &name)
    {
        const auto posted = std::make_shared<QList<Payload>>();
        notifications().observe(name, &window, [posted](const Payload &payload) { posted->append(payload); });
        return *posted;
    }

    ConnectionManager manager;
    QWidget window;
    SidebarContainerViewController *sidebar = new SidebarContainerViewController(manager);
    QLineEdit *filter = sidebar->findChild<QLineEdit *>("schemaFilter");
};
