#include "SidebarTest.h"

#include "support/KeyRing.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QHBoxLayout>

SidebarTest::SidebarTest()
{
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

static QModelIndexList visibleRows(const QTreeView *tree)
{
    QModelIndexList indexes;
    for (QModelIndex index = tree->model()->index(0, 0); index.isValid(); index = tree->indexBelow(index))
        indexes << index;
    return tree->isVisible() ? indexes : QModelIndexList();
}

QStringList SidebarTest::rows() const
{
    QStringList texts;
    for (const QModelIndex &index : visibleRows(tree)) {
        texts << index.data().toString();
        for (QModelIndex above = index.parent(); above.isValid(); above = above.parent())
            texts.last().prepend(' ');
    }
    return texts;
}

QModelIndex SidebarTest::row(const QString &text) const
{
    QModelIndexList found;
    const auto isThere = [&] {
        found = visibleRows(tree);
        found.removeIf([&text](const QModelIndex &index) { return index.data() != text; });
        return !found.isEmpty();
    };
    if (!eventually(isThere))
        throw Error("There is no row " + text + " among\n" + rows().join('\n'));
    return found.first();
}

void SidebarTest::click(const QString &text, Qt::MouseButton button)
{
    QTest::mouseClick(tree->viewport(), button, {}, tree->visualRect(row(text)).center());
}

void SidebarTest::doubleClick(const QString &text)
{
    click(text);
    QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, tree->visualRect(row(text)).center());
}

QMenu *SidebarTest::openMenu(const QString &text)
{
    click(text, Qt::RightButton);
    const QPoint place = tree->visualRect(row(text)).center();
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, tree->viewport()->mapToGlobal(place));
    QApplication::sendEvent(tree->viewport(), &event);
    return qobject_cast<QMenu *>(QApplication::activePopupWidget());
}

QStringList SidebarTest::titles(const QMenu *menu)
{
    QStringList texts;
    for (const QAction *action : menu->actions())
        texts << action->text().replace("&&", "&");
    return texts;
}

void SidebarTest::choose(QMenu *menu, const QString &title)
{
    ASSERT_TRUE(menu);
    ASSERT_THAT(titles(menu), testing::Contains(title));
    menu->setActiveAction(menu->actions().at(titles(menu).indexOf(title)));
    QTest::keyClick(menu, Qt::Key_Return);
}
