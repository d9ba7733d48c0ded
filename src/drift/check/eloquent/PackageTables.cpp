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

/// A package's migration gets a new date when it is copied into the project.
static QString undatedName(const QString &path)
{
    static const QRegularExpression date(R"(^[\d_]+)");
    return path.section('/', -1).remove(date);
}

/// Each with its migration's folder.
static OthersTables tablesIn(const QString &folder, const QStringList &read, const QSet<QString> &copied,
                             const std::stop_token &stop)
{
    // Unlike that of `DB::table('users')`, the schema's "table" is handed what to do.
    static const QRegularExpression call(R"(\b(?:create|(table))\(\s*['"](\w+)['"](?(1)\s*,))");
    static const QRegularExpression computed(R"(\bSchema::(?:connection\([^)]*\)\s*->\s*)?create\(\s*[^'"\s])");
    const auto isMigration = [&read](const QString &path) {
        return path.endsWith(u".php") && path.contains(u"/migrations/", Qt::CaseInsensitive) && !read.contains(path);
    };
    OthersTables tables;
    for (const QString &path : findSourceFiles(folder, { "tests", "node_modules", "vendor" }, isMigration, stop)) {
        const QString text = QString::fromUtf8(readProjectFile(path).value_or(""));
        const bool isCopied = copied.contains(undatedName(path));
        if (!isCopied && text.contains(computed))
            tables.unnamed.insert(QFileInfo(path).path());
        for (const QRegularExpressionMatch &match : call.globalMatch(text)) {
            if (!match.hasCaptured(1))
                tables.created.insert(match.captured(2), QFileInfo(path).path());
            else if (!isCopied)
                tables.altered.insert(match.captured(2), QFileInfo(path).path());
        }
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

OthersTables tablesOfOthers(const QString &projectRoot, const QStringList &read, const std::stop_token &stop)
{
    OthersTables tables = tablesIn(projectRoot, read, {}, stop);
    for (auto *own : { &tables.created, &tables.altered }) {
        for (QString &owner : *own)
            owner = QDir(projectRoot).relativeFilePath(owner);
    }
    QSet<QString> copied;
    for (const QString &path : read)
        copied << undatedName(path);
    for (const QString &name : packagesOf(projectRoot)) {
        const QString folder = projectRoot + "/vendor/" + name;
        const bool isInstalled = QFileInfo(folder).isDir();
        const OthersTables packages = isInstalled ? tablesIn(folder, {}, copied, stop) : OthersTables();
        for (const QString &table : isInstalled ? packages.created.keys() : tablesOfLaravels(name))
            tables.created.insert(table, name);
        for (const QString &table : packages.altered.keys())
            tables.altered.insert(table, name);
        if (!packages.unnamed.isEmpty())
            tables.unnamed.insert(name);
    }
    return tables;
}

}
