#include "drift/check/eloquent/PackageTables.h"

#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/Log.h"

#include <QFileInfo>
#include <QRegularExpression>

namespace eloquent {

/// For a project whose packages are not installed beside it.
static QStringList tablesOfLaravels(const QString &package)
{
    static const QHash<QString, QStringList> tables {
        { "laravel/passport",
          { "oauth_auth_codes", "oauth_access_tokens", "oauth_refresh_tokens", "oauth_clients",
            "oauth_personal_access_clients", "oauth_device_codes" } },
        { "laravel/pulse", { "pulse_values", "pulse_entries", "pulse_aggregates" } },
        { "laravel/telescope", { "telescope_entries", "telescope_entries_tags", "telescope_monitoring" } },
    };
    return tables.value(package);
}

static QStringList tablesMadeIn(const QString &folder, const std::stop_token &stop)
{
    static const QRegularExpression creation(R"(\bcreate\(\s*['"](\w+)['"])");
    const auto isMigration
        = [](const QString &path) { return path.endsWith(u".php") && path.contains(u"/migrations/"); };
    QStringList tables;
    for (const QString &path : findSourceFiles(folder, { "tests", "node_modules" }, isMigration, stop)) {
        const QString text = QString::fromUtf8(readProjectFile(path).value_or(""));
        for (const QRegularExpressionMatch &match : creation.globalMatch(text))
            tables << match.captured(1);
    }
    return tables;
}

/// Those that hook into Laravel. None where the lock file cannot be read.
static QStringList packagesOf(const QString &projectRoot)
{
    QStringList names;
    try {
        const Json lock = parseJson(readProjectFile(projectRoot + "/composer.lock").value_or("{}"));
        for (const char *list : { "packages", "packages-dev" }) {
            for (const Json &package : lock.value(list, Json::array())) {
                if (package.value("extra", Json::object()).contains("laravel"))
                    names << package.at("name").get<QString>();
            }
        }
    } catch (const std::exception &error) {
        logError("Drift", "Cannot read composer.lock: " + errorMessage(error));
    }
    return names;
}

QHash<QString, QString> packageTables(const QString &projectRoot, const std::stop_token &stop)
{
    QHash<QString, QString> tables;
    for (const QString &name : packagesOf(projectRoot)) {
        const QString folder = projectRoot + "/vendor/" + name;
        for (const QString &table : QFileInfo(folder).isDir() ? tablesMadeIn(folder, stop) : tablesOfLaravels(name))
            tables.insert(table, name);
    }
    return tables;
}

}
