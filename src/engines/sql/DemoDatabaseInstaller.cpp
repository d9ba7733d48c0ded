#include "engines/sql/DemoDatabaseInstaller.h"

#include "engines/sql/DemoDatabaseSeed.h"
#include "model/sqlite/SQLiteConnection.h"
#include "platform/files/Files.h"
#include "platform/UUID.h"

#include <QDir>
#include <cstdio>

namespace {

constexpr int demoVersion = 1;
constexpr int customerCount = 8;

bool isValidDemo(const QString &path)
{
    try {
        SQLiteConnection connection(path, SQLiteConnection::Mode::readOnly);
        const auto gives = [&connection](const QString &query, qint64 expected) {
            SQLiteStatement row = connection.prepare(query);
            return row.step() && row.integer(0) == expected;
        };
        return gives("SELECT value FROM brindle_meta WHERE key = 'schema_version'", demoVersion)
            && gives("SELECT COUNT(*) FROM customers", customerCount);
    } catch (const SQLiteError &) {
        return false;
    }
}

void seed(const QString &path)
{
    SQLiteConnection connection(path, SQLiteConnection::Mode::readWriteCreate);
    connection.write([&connection] { connection.execute(demoDatabaseSeed); });
}

}

QString DemoDatabaseInstaller::install() const
{
    const QDir folder(directory);
    if (!folder.mkpath("."))
        throw FileError(QString("The folder %1 could not be created.").arg(directory));
    const QString path = folder.filePath(QString("brindle-demo-v%1.sqlite").arg(demoVersion));
    if (isValidDemo(path))
        return path;

    // The final name never holds a half-written database.
    const QString draft = folder.filePath(".brindle-demo-" + uuidText(QUuid::createUuid()) + ".sqlite");
    const auto removeDraft = qScopeGuard([&draft] { QFile::remove(draft); });
    seed(draft);
    if (!isValidDemo(draft))
        throw DemoDatabaseError::invalidSeed();
    if (std::rename(QFile::encodeName(draft), QFile::encodeName(path)) != 0)
        throw FileError(QString("%1 could not be written: %2").arg(path, qt_error_string(errno)));
    return path;
}

Connection DemoDatabaseInstaller::makeConnection(const QString &path)
{
    return { .name = "Brindle Demo",
             .type = DatabaseType::sqlite,
             .database = "Brindle Demo",
             .filePath = path,
             .environment = ConnectionEnvironment::local,
             .color = ConnectionColor::purple,
             .isReadOnly = true };
}
