// What a newcomer does on the first day, from the empty window to the second start.

#include "AppTest.h"

#include "inspectors/diagram/ERDViewController.h"
#include "inspectors/plan/QueryPlanViewController.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "support/SSHServer.h"
#include "tabcontent/frame/TabViewController.h"
#include "ui/controls/SegmentedPicker.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>

namespace {

constexpr auto parcels = R"(
    CREATE TABLE parcels (id INTEGER PRIMARY KEY, recipient VARCHAR(40), town VARCHAR(40), kilos DECIMAL(6, 2));
    INSERT INTO parcels VALUES (1, 'Mina Okafor', 'Lisbon', 2.5), (2, 'Emil Novak', 'Brno', 11.25),
                               (3, 'Sofia Rossi', NULL, 0.75))";

class FirstDay : public AppTest {
protected:
    /// Leaves the filled form open.
    QDialog *describe(const QString &name, const TestDatabase &database)
    {
        clickButton(window, "Choose connection");
        clickButton(QApplication::activePopupWidget(), "Add Connection…");
        QDialog *form = waitForSheet();
        QTest::keyClick(form->findChild<SegmentedPicker *>("page"), Qt::Key_Left);
        const Connection &connection = database.connection;
        form->findChild<QComboBox *>("engine")->setCurrentText(displayName(connection.type));
        fill(form, { { "name", name } });
        if (connection.filePath) {
            fill(form, { { "file", *connection.filePath } });
            return form;
        }
        fill(form,
             { { "host", connection.host },
               { "port", QString::number(connection.port) },
               { "user", connection.user },
               { "password", database.password },
               { "database", connection.database } });
        return form;
    }

    static void fill(const QDialog *form, const QMap<QString, QString> &texts)
    {
        for (const auto &[name, text] : texts.asKeyValueRange()) {
            auto *field = form->findChild<QLineEdit *>(name);
            ASSERT_TRUE(field && field->isVisible()) << name;
            field->selectAll();
            QTest::keyClicks(field, text);
        }
    }

    void exploreTheDemo()
    {
        savePictures(window, "first-day-1-empty");
        clickButton(window, "Explore Demo");
        waitUntilConnectedTo("Brindle Demo");
        doubleClick("orders");
        EXPECT_EQ(cell(0, 0), "1");
        savePictures(window, "first-day-2-demo-table");

        for (auto *picker : window->findChildren<SegmentedPicker *>()) {
            if (picker->accessibleName() == "Open Tab")
                QTest::mouseClick(picker, Qt::LeftButton, {}, { picker->width() * 3 / 8, picker->height() / 2 });
        }
        EXPECT_TRUE(visibleTab()->findChild<ERDViewController *>());
        savePictures(window, "first-day-3-demo-diagram");
        press("Ctrl+2");
    }

    void addThroughSSH(const QString &name, const TestDatabase &database)
    {
        const SSHConfig login = SSHServer::shared().passwordLogin();
        QDialog *form = describe(name, database);
        clickButton(form, "Connect through an SSH tunnel");
        form->findChild<QComboBox *>("sshAuthentication")->setCurrentText("Password");
        fill(form,
             { { "sshHost", login.host },
               { "sshPort", QString::number(login.port) },
               { "sshUser", login.user },
               { "sshPassword", SSHServer::password } });
        clickButton(form, "Connect");
        ASSERT_TRUE(eventually([form] { return waitForSheet() != form; }));
        savePictures(window, "first-day-4-host-key");
        clickButton(waitForSheet(), "Trust & Save");
        waitUntilConnectedTo(name);
    }

    void complete(const QString &beginning, const QString &expected)
    {
        type(beginning);
        const auto *list = visibleTab()->findChild<QAbstractItemView *>("completionList");
        ASSERT_TRUE(eventually(
            [&] { return list && list->isVisible() && list->currentIndex().data().toString() == expected; }));
        savePictures(window, "first-day-5-completion");
        press("Return");
    }

    void writeRunStopAndExplain(const SQLTestDatabase &database)
    {
        write("SELECT pg_sleep(120)");
        clickButton(window, "Run Query");
        const QString sleepers
            = "SELECT count(*) FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()";
        ASSERT_TRUE(eventually([&] { return database.query(sleepers) == "1"; }));
        savePicture(window, "first-day-6-running");
        clickButton(window, "Stop Query");
        EXPECT_TRUE(shows("Query was cancelled"));
        EXPECT_TRUE(eventually([&] { return database.query(sleepers) == "0"; }));

        write("SELECT * FROM ");
        complete("parc", "parcels");
        type(" ORDER BY ");
        complete("kil", "kilos");
        press("Ctrl+Return");
        EXPECT_EQ(cell(0, 1), "Sofia Rossi");
        savePictures(window, "first-day-7-result");

        clickButton(window, "Explain Query");
        EXPECT_TRUE(eventually([this] { return visibleTab()->findChild<QueryPlanViewController *>(); }));
        savePictures(window, "first-day-8-plan");
    }
};

}

TEST_F(FirstDay, ANewcomerGetsWorkDoneAndFindsItAgain)
{
    KeyRing::use();
    const SQLTestDatabase postgresql(DatabaseType::postgresql, parcels);
    const SQLTestDatabase mysql(DatabaseType::mysql, parcels);
    const SQLTestDatabase sqlite(DatabaseType::sqlite, parcels);
    start();
    exploreTheDemo();

    for (const auto &[name, database] : { std::pair { "Depot", &mysql }, { "Archive", &sqlite } }) {
        clickButton(describe(name, *database), "Connect");
        waitUntilConnectedTo(name);
        QMenu *menu = openMenu("parcels");
        choose(menu, titles(menu).filter("SELECT").first());
        EXPECT_EQ(cell(1, 2), "Brno") << name;
    }
    const QString archiveText = editor()->toPlainText();

    addThroughSSH("Shipping", postgresql);
    tree->expandRecursively(row("parcels"));
    EXPECT_THAT(rows().join('\n').toStdString(), testing::HasSubstr("recipient"));
    writeRunStopAndExplain(postgresql);
    press("Ctrl+Q");
    waitForEnd();

    start();
    EXPECT_EQ(editor()->toPlainText(), "SELECT * FROM parcels ORDER BY kilos");
    savePictures(window, "first-day-9-second-start");
    EXPECT_TRUE(shows("The open tabs belong to “Shipping”."));
    clickButton(window, "&Reconnect");
    waitUntilConnectedTo("Shipping");
    EXPECT_FALSE(findButton(window, "&Reconnect"));
    press("Ctrl+Return");
    EXPECT_EQ(cell(0, 1), "Sofia Rossi");
    connectTo("Archive");
    EXPECT_EQ(editor()->toPlainText(), archiveText);
    connectTo("Depot");
    connectTo("Brindle Demo");
    EXPECT_EQ(tabTitles().size(), 3);
    EXPECT_EQ(cell(0, 0), "1");
}
