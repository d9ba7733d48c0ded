#include "engines/sql/DemoDatabaseInstaller.h"

#include "engines/sql/sqlite/SQLiteEngine.h"
#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QDir>

namespace {

TEST(DemoDatabaseInstaller, InstallsAShopThatOpensReadOnly)
{
    const QString folder = TestRun::makeFolder() + "/Brindle/Demo";
    const Connection connection = DemoDatabaseInstaller::makeConnection(DemoDatabaseInstaller { folder }.install());
    EXPECT_EQ(QDir(folder).entryList(QDir::Files | QDir::Hidden), QStringList { "brindle-demo-v1.sqlite" });

    const auto engine = std::make_shared<SQLiteEngine>(*connection.filePath, nullptr, connection.isReadOnly);
    wait(engine->connect());
    const auto cell = [&](const QString &sql) { return wait(engine->execute(sql)).value(0, 0).description(); };
    EXPECT_EQ(wait(engine->fetchSchema()).tables().size(), 5);
    EXPECT_EQ(cell("SELECT group_concat(month || ':' || orders, ' ') FROM monthly_revenue"),
              "2026-01:3 2026-02:3 2026-03:3 2026-04:3 2026-05:2 2026-06:2");
    EXPECT_EQ(cell("SELECT count(*) FROM orders WHERE total = (SELECT sum(price) FROM order_items "
                   "JOIN products ON products.id = product_id AND price = unit_price WHERE order_id = orders.id)"),
              "16");
    EXPECT_THAT(failureOf([&] { wait(engine->execute("DELETE FROM order_items")); }).toStdString(),
                testing::HasSubstr("readonly"));
}

TEST(DemoDatabaseInstaller, KeepsAValidFileAndReplacesAnyOther)
{
    const DemoDatabaseInstaller installer { TestRun::makeFolder() };
    const QString path = installer.install();
    const QByteArray fresh = *readFile(path);
    const auto change
        = [&](const QString &sql) { SQLiteConnection(path, SQLiteConnection::Mode::readWrite).execute(sql); };

    change("DELETE FROM order_items");
    const QByteArray stillValid = *readFile(path);
    EXPECT_EQ(installer.install(), path);
    EXPECT_TRUE(readFile(path) == stillValid);

    for (const char *damage :
         { "UPDATE brindle_meta SET value = '2'", "DELETE FROM customers WHERE id = 8", "DROP TABLE brindle_meta" }) {
        change(damage);
        EXPECT_TRUE(readFile(installer.install()) == fresh) << damage;
    }
    writeFileAtomically(path, "not a database");
    EXPECT_TRUE(readFile(installer.install()) == fresh);
}

TEST(DemoDatabaseInstaller, LeavesNoDraftBehindWhenItFails)
{
    const QDir folder(TestRun::makeFolder());
    folder.mkpath("brindle-demo-v1.sqlite/in the way");
    EXPECT_THROW(DemoDatabaseInstaller { folder.path() }.install(), FileError);
    EXPECT_EQ(folder.entryList(QDir::Files | QDir::Hidden), QStringList());
}

}
