#pragma once

#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "sidebar/SidebarContainerViewController.h"
#include "support/TestDatabase.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QLineEdit>
#include <QMenu>
#include <QTreeView>

/// The real sidebar at the left of an otherwise empty window, used as a user would.
class SidebarTest : public testing::Test {
protected:
    SidebarTest();

    /// With its password.
    Connection save(TestDatabase database, const QString &name);
    /// Returns when the sidebar has announced the connection.
    void connectTo(const Connection &connection);

    /// The rows that can be scrolled to, indented by one blank for each level.
    QStringList rows() const;
    /// The first of them with this text; waits for it.
    QModelIndex row(const QString &text) const;
    void click(const QString &text, Qt::MouseButton button = Qt::LeftButton);
    void doubleClick(const QString &text);
    /// Null when the row has none.
    QMenu *openMenu(const QString &text);
    static QStringList titles(const QMenu *menu);
    static void choose(QMenu *menu, const QString &title);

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
    QTreeView *tree = sidebar->findChild<QTreeView *>("schemaTree");
    QLineEdit *filter = sidebar->findChild<QLineEdit *>("schemaFilter");
};
