#include "drift/check/prisma/PrismaCLIResolver.h"

#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/process/Shell.h"

#include <QCryptographicHash>
#include <QDir>
#include <QRegularExpression>
#include <QVersionNumber>

namespace {

struct Manifest {
    QString version;
    QString entryPoint;
};

QString findPackage(const QString &projectRoot)
{
    for (QString folder = projectRoot; folder.size() > 1; folder = QFileInfo(folder).path()) {
        const QDir package(folder + "/node_modules/prisma");
        if (package.exists("package.json"))
            return package.canonicalPath();
    }
    throw PrismaCLIResolutionError("Install Prisma in this project before enabling Prisma Drift.");
}

Manifest readManifest(const QString &package)
{
    try {
        const Json manifest = parseJson(readProjectFile(package + "/package.json").value());
        const Json &programs = manifest.at("bin");
        const QString entryPoint = programs.is_string()
            ? programs.get<QString>()
            : QString::fromStdString(programs.get<std::map<std::string, std::string>>().at("prisma"));
        return { manifest.at("version").get<QString>(), entryPoint };
    } catch (const std::exception &) {
        throw PrismaCLIResolutionError("The local Prisma package manifest is invalid.");
    }
}

bool isSupportedVersion(const QString &text)
{
    static const QRegularExpression stable(R"(^\d+\.\d+\.\d+(?:\+[0-9A-Za-z.-]+)?\z)");
    const auto version = QVersionNumber::fromString(text);
    return stable.match(text).hasMatch() && version.segmentCount() == 3 && version >= QVersionNumber(6, 17, 1)
        && version.majorVersion() < 8;
}

constexpr auto fingerprintFailed = "Brindle could not fingerprint the local Node.js and Prisma executables.";

QString fingerprintOfNode(const QString &path)
{
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha256);
    if (!file.open(QIODevice::ReadOnly) || !hash.addData(&file))
        throw PrismaCLIResolutionError(fingerprintFailed);
    return hash.result().toHex();
}

QString fingerprintOfEntryPoint(const QString &path)
{
    try {
        const QByteArray program = readProjectFile(path, 64 << 20).value();
        return QCryptographicHash::hash(program, QCryptographicHash::Sha256).toHex();
    } catch (const std::exception &) {
        throw PrismaCLIResolutionError(fingerprintFailed);
    }
}

}

ResolvedPrismaCLI PrismaCLIResolver::resolve(const QString &projectRoot, const QString &nodePath)
{
    const QString node = QFileInfo(nodePath).canonicalFilePath();
    if (!isExecutableFile(node))
        throw PrismaCLIResolutionError("The Node.js executable selected by brin is unavailable.");

    const QString project = QFileInfo(projectRoot).canonicalFilePath();
    const QString package = findPackage(project);
    const Manifest manifest = readManifest(package);
    if (!isSupportedVersion(manifest.version)) {
        throw PrismaCLIResolutionError("Prisma " + manifest.version
                                       + " is unsupported; use a stable Prisma 6.17.1 through 7.x release.");
    }
    const QString entryPoint = QFileInfo(package + '/' + manifest.entryPoint).canonicalFilePath();
    if (!entryPoint.startsWith(package + '/') || !QFileInfo(entryPoint).isFile())
        throw PrismaCLIResolutionError("The local Prisma CLI entry point is invalid or leaves its package.");

    const QStringList covered {
        project, node, entryPoint, manifest.version, fingerprintOfNode(node), fingerprintOfEntryPoint(entryPoint)
    };
    const QByteArray digest = QCryptographicHash::hash(covered.join(QChar(0)).toUtf8(), QCryptographicHash::Sha256);
    return { project, node, entryPoint, manifest.version, digest.toHex() };
}
