#include "snapshot/copy/provisioning/ServerProbes.h"

#include "engines/sql/postgresql/PostgreSQLEngine.h"
#include "platform/waiting/Await.h"
#include "snapshot/copy/provisioning/LocalSnapshotProvisioningError.h"

namespace {

QCoro::Task<QStringList> firstColumn(std::shared_ptr<PostgreSQLEngine> engine, QString sql, std::stop_token stop)
{
    const QueryResult result = co_await asTask(engine->executeReadOnlyPreservingNumerics(sql, stop));
    QStringList texts;
    for (qsizetype row = 0; row < result.rows->count(); ++row)
        texts << result.value(row, 0).description();
    co_return texts;
}

}

QCoro::Task<int> fetchPostgreSQLMajorVersion(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop)
{
    const int major = (co_await firstColumn(engine, "SHOW server_version_num", stop)).value(0).toInt() / 10'000;
    if (major < 1)
        throw LocalSnapshotProvisioningError::invalidSourceVersion();
    co_return major;
}

QCoro::Task<QSet<QString>> fetchInstalledExtensions(std::shared_ptr<PostgreSQLEngine> engine, std::stop_token stop)
{
    const QStringList names = co_await firstColumn(engine, "SELECT extname FROM pg_extension ORDER BY extname", stop);
    co_return QSet<QString>(names.begin(), names.end());
}

QCoro::Task<QStringList> fetchMissingExtensions(std::shared_ptr<PostgreSQLEngine> engine, QSet<QString> required,
                                                std::stop_token stop)
{
    required.remove("plpgsql");
    if (required.isEmpty())
        co_return {};
    const QStringList available = co_await firstColumn(engine, "SELECT name FROM pg_available_extensions", stop);
    for (const QString &name : available)
        required.remove(name);
    QStringList missing = required.values();
    missing.sort();
    co_return missing;
}
