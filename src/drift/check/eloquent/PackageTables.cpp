#include "drift/check/eloquent/PackageTables.h"

#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/Log.h"

#include <QDir>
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

/// Each with its migration.
static QHash<QString, QString> tablesMadeIn(const QString &folder, const std::stop_token &stop)
{
    static const QRegularExpression creation(R"(\bcreate\(\s*['"](\w+)['"])");
    const auto isMigration = [](const QString &path) {
        return path.endsWith(u".php") && path.contains(u"/migrations/", Qt::CaseInsensitive);
    };
    QHash<QString, QString> tables;
    for (const QString &path : findSourceFiles(folder, { "tests", "node_modules", "vendor" }, isMigration, stop)) {
        const QString text = QString::fromUtf8(readProjectFile(path).value_or(""));
        for (const QRegularExpressionMatch &match : creation.globalMatch(text))
            tables.insert(match.captured(1), path);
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

QHash<QString, QString> tablesOfOthers(const QString &projectRoot, const QStringList &read, const std::stop_token &stop)
{
    QHash<QString, QString> tables;
    for (const auto &[table, path] : tablesMadeIn(projectRoot, stop).asKeyValueRange()) {
        if (!read.contains(path))
            tables.insert(table, QDir(projectRoot).relativeFilePath(QFileInfo(path).path()));
    }
    for (const QString &name : packagesOf(projectRoot)) {
        const QString folder = projectRoot + "/vendor/" + name;
        for (const QString &table :
             QFileInfo(folder).isDir() ? tablesMadeIn(folder, stop).keys() : tablesOfLaravels(name))
            tables.insert(table, name);
    }
    return tables;
}

}
