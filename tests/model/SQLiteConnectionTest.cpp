/*
 * Runs SQLiteConnection against real databases, in memory and, for encryption, as a file in a
 * temporary folder. Values are bound through prepare and read back by column, and broken SQL has
 * to end in an SQLiteError. Changes are made inside read and write, which must leave nothing
 * behind when they fail.
 */
#include "model/sqlite/SQLiteConnection.h"

#include "support/Testing.h"

#include <QTemporaryDir>

namespace {

using Mode = SQLiteConnection::Mode;

qint64 rowsOfT(SQLiteConnection &db)
{
    auto count = db.prepare("SELECT COUNT(*) FROM t");
    count.step();
    return count.integer(0);
}

}

TEST(SQLiteConnection, ReadsBackWhatWasBound)
{
    auto db = SQLiteConnection::inMemory();
    // An empty std::optional has to arrive as NULL, but a default-constructed QString, which Qt
    // also calls null, as an empty text.
    auto row = db.prepare("SELECT ? AS big, 2.5, ?, x'00ff', ?, ?", Q_INT64_C(1) << 62, QString("é'"),
                          std::optional<QString>(), QString());
    ASSERT_TRUE(row.step());
    EXPECT_EQ(row.columnName(0), "big");
    EXPECT_EQ(row.integer(0), Q_INT64_C(1) << 62);
    EXPECT_EQ(row.real(1), 2.5);
    EXPECT_EQ(row.text(2), "é'");
    EXPECT_EQ(row.storageClass(3), SQLiteStatement::StorageClass::blob);
    // The length is given because a string_view made from the literal alone would end at its
    // leading zero byte.
    EXPECT_EQ(row.blob(3), std::string_view("\0\xff", 2));
    EXPECT_EQ(row.optionalText(4), std::nullopt);
    EXPECT_EQ(row.optionalText(5), "");
    EXPECT_FALSE(row.step());
}

TEST(SQLiteConnection, PreparesExactlyOneStatementAndNamesWhatFailed)
{
    auto db = SQLiteConnection::inMemory();
    EXPECT_NO_THROW(db.prepare("; SELECT 1; -- one\n/* more */ ; /* open"));
    // Two statements, none at all, and a zero character behind a complete one are refused, unlike
    // the comments and stray semicolons above.
    for (const QString &sql :
         { QString("SELECT 1; /**/ SELECT 2"), QString("-- none"), "SELECT 1" + QString(QChar(0)) })
        EXPECT_THROW(db.prepare(sql), SQLiteError) << sql.toStdString();
    EXPECT_THAT([&] { db.execute(" SELECT * FROM t\n"); },
                testing::ThrowsMessage<SQLiteError>(
                    testing::StrEq("SQLite error 1: no such table: t - while executing `SELECT * FROM t`")));
}

TEST(SQLiteConnection, ReadingAndFailedWritingChangeNothing)
{
    auto db = SQLiteConnection::inMemory();
    db.execute("CREATE TABLE t (id PRIMARY KEY)");
    EXPECT_THROW(db.read([&] { db.execute("INSERT INTO t VALUES (1)"); }), SQLiteError);
    // The second INSERT breaks the primary key after the first has succeeded, so a count of 0
    // proves a rollback.
    EXPECT_THROW(db.write([&] { db.execute("INSERT INTO t VALUES (1); INSERT INTO t VALUES (1)"); }), SQLiteError);
    EXPECT_FALSE(db.isInTransaction());
    EXPECT_EQ(rowsOfT(db), 0);

    db.write([&] { db.execute("INSERT INTO t VALUES (1), (2)"); });
    EXPECT_EQ(db.changes(), 2);
    EXPECT_EQ(rowsOfT(db), 2);
}

TEST(SQLiteConnection, AnEncryptedFileOpensOnlyWithItsKey)
{
    const QTemporaryDir folder;
    const auto open = [&](const QString &key, Mode mode) {
        SQLiteConnection db(folder.filePath("secret.db"), mode);
        db.setKey(key);
        db.checkReadable();
        return db;
    };
    // The key is the one used below, but readWrite does not create the file that is still missing.
    EXPECT_THROW(open("right", Mode::readWrite), SQLiteError);
    open("right", Mode::readWriteCreate).execute("CREATE TABLE t (id)");
    EXPECT_THROW(open("wrong", Mode::readOnly), SQLiteError);
    auto db = open("right", Mode::readOnly);
    EXPECT_EQ(rowsOfT(db), 0);
    EXPECT_THROW(db.execute("DROP TABLE t"), SQLiteError);
}
