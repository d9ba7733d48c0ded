#include "AppTest.h"

#include "platform/files/Files.h"
#include "support/KeyRing.h"
#include "support/SQLTestDatabase.h"
#include "ui/controls/SegmentedPicker.h"
#include "wire/ConnectRecords.h"
#include "wire/SocketCall.h"

#include <QDir>

using DriftInTheWindow = AppTest;

TEST_F(DriftInTheWindow, ShowsADroppedColumnUntilAFixThatQuittingNeverEndsUnasked)
{
    KeyRing::use();
    const SQLTestDatabase database(DatabaseType::sqlite,
                                   "CREATE TABLE users (id integer PRIMARY KEY AUTOINCREMENT NOT NULL, age integer)");
    const QString file = database.connection.filePath.value();
    const QString project = TestRun::makeFolder();
    QDir(project).mkdir("db");
    writeFileAtomically(project + "/db/schema.rb", R"(ActiveRecord::Schema[7.1].define(version: 1) do
  create_table "users", force: :cascade do |t|
    t.integer "age"
  end
end)");
    qputenv("SHELL", "/bin/bash");
    writeFileAtomically(QDir::homePath() + "/.bash_profile",
                        "rails() { touch begun; until test -e migrated; do sleep 0.05; done; }");

    start();
    SocketCall call = SocketCall::connect().value();
    call.send(CLIConnectRequest { .type = "sqlite",
                                  .database = "shop",
                                  .filePath = file,
                                  .orm = "Rails",
                                  .configPath = "db/schema.rb",
                                  .projectRoot = project });
    ASSERT_TRUE(eventually([&call] { return call.receive(); }));
    for (SegmentedPicker *picker : window->findChildren<SegmentedPicker *>()) {
        if (picker->accessibleName() == "Open Tab")
            QTest::mouseClick(picker, Qt::LeftButton, {}, { picker->width() * 5 / 8, picker->height() / 2 });
    }
    ASSERT_TRUE(shows("Everything matches"));

    database.query("ALTER TABLE users DROP COLUMN age");
    clickButton(window, "Refresh drift check");
    clickButton(window, "Table users, 1 difference, Code ahead");
    tree->expand(row("users"));
    EXPECT_TRUE(row("Columns (1)").isValid());
    savePictures(window, "window-drift");

    clickButton(window, "Fix All");
    answer("Run");
    ASSERT_TRUE(eventually([&project] { return QFile::exists(project + "/begun"); }));
    activate();
    press("Ctrl+Q");
    savePictures(window, "window-drift-quit");
    answer("Cancel");
    database.query("ALTER TABLE users ADD COLUMN age integer");
    writeFileAtomically(project + "/migrated", "");
    EXPECT_TRUE(shows("Everything matches"));
    EXPECT_TRUE(row("Columns (2)").isValid());

    QFile::remove(project + "/begun");
    QFile::remove(project + "/migrated");
    database.query("ALTER TABLE users DROP COLUMN age");
    clickButton(window, "Refresh drift check");
    clickButton(window, "Fix All");
    answer("Run");
    ASSERT_TRUE(eventually([&project] { return QFile::exists(project + "/begun"); }));
    activate();
    press("Ctrl+W");
    press("Ctrl+Q");
    clickButton(waitForSheet(), "Quit");
    waitForEnd();
    EXPECT_TRUE(readFile(QDir::homePath() + "/.brindle/fix-audit.log")
                    .value()
                    .endsWith("exit=143 stdout=\"\" stderr=\"The command was stopped before its end.\"\n"));
}
