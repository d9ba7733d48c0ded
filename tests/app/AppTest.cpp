#include "AppTest.h"

#include "app/window/MainWindowController.h"
#include "support/SQLTestDatabase.h"
#include "tabcontent/frame/TabCellView.h"
#include "tabcontent/frame/TabContentContainer.h"

#include <QApplication>
#include <QDialog>

void AppTest::start()
{
    hasEnded = false;
    QApplication::setDoubleClickInterval(0); // no hand is as quick as these tests
    app.emplace();
    QObject::connect(&*app, &AppDelegate::didShutDown, [this] { hasEnded = true; });
    for (QWidget *each : QApplication::topLevelWidgets()) {
        if (qobject_cast<MainWindowController *>(each))
            window = each;
    }
    tree = window->findChild<QTreeView *>("schemaTree");
    activate();
}

void AppTest::waitForEnd()
{
    ASSERT_TRUE(eventually([this] { return hasEnded; }));
    app.reset();
}

void AppTest::saveOrchard(const QString &name)
{
    SQLTestDatabase database(DatabaseType::sqlite,
                             "CREATE TABLE fruit (id INTEGER PRIMARY KEY, name TEXT);"
                             "INSERT INTO fruit VALUES (1, 'fig'), (2, 'lime'), (3, 'plum')");
    database.connection.name = name;
    ConnectionManager().saveConnection(database.connection);
}

void AppTest::connectTo(const QString &name)
{
    clickButton(window, "Choose connection");
    clickButton(QApplication::activePopupWidget(), name);
    waitUntilConnectedTo(name);
}

void AppTest::waitUntilConnectedTo(const QString &name)
{
    if (!eventually([&] { return window->windowTitle().startsWith("Brindle — " + name); })) {
        savePicture(window, "app-not-connected");
        throw Error("Not connected to " + name);
    }
    activate();
}

void AppTest::activate()
{
    ASSERT_TRUE(eventually([this] {
        window->activateWindow();
        return QApplication::activeWindow() == window;
    }));
}

void AppTest::answer(const QString &button)
{
    const QPointer<QDialog> sheet = waitForSheet();
    clickButton(sheet, button);
    ASSERT_TRUE(eventually([&sheet] { return !sheet; }));
    activate();
}

void AppTest::press(const QString &keys)
{
    const QKeyCombination key = QKeySequence(keys)[0];
    QWidget *focus = QApplication::focusWidget();
    QTest::keyClick(focus ? focus : QApplication::activeWindow(), key.key(), key.keyboardModifiers());
}

void AppTest::type(const QString &text) { QTest::keyClicks(QApplication::focusWidget(), text); }

void AppTest::write(const QString &sql)
{
    activate();
    editor()->setFocus();
    press("Ctrl+A");
    type(sql);
}

void AppTest::run(const QString &sql)
{
    write(sql);
    press("Ctrl+Return");
    waitUntilIdle();
}

void AppTest::waitUntilIdle() const
{
    ASSERT_TRUE(eventually([this] { return findButton(window, "Run Query"); }));
}

TabViewController *AppTest::visibleTab() const { return window->findChild<TabContentContainer *>()->currentChild(); }

QStringList AppTest::tabTitles() const
{
    QMap<int, QString> titles;
    for (const auto *tab : window->findChildren<TabCellView *>()) {
        if (tab->isVisible())
            titles.insert(tab->x(), tab->accessibleName());
    }
    return titles.values();
}

QPlainTextEdit *AppTest::editor() const { return visibleTab()->findChild<QPlainTextEdit *>("queryText"); }

QTableView *AppTest::grid() const
{
    QList<QTableView *> grids;
    const auto showsRows = [&] {
        grids = visibleTab()->findChildren<QTableView *>();
        grids.removeIf([](const QTableView *each) { return !each->isVisible() || each->model()->rowCount() == 0; });
        return !grids.isEmpty();
    };
    if (!eventually(showsRows))
        throw Error("No rows are shown: " + visibleTexts(window).join('\n'));
    return grids.first();
}

QString AppTest::cell(int row, int column) const { return grid()->model()->index(row, column).data().toString(); }

bool AppTest::shows(const QString &text) const
{
    return eventually([&] { return visibleTexts(window).contains(text); });
}
