#include "drift/check/source/SourceFiles.h"

#include "drift/check/ORMSchemaInfo.h"
#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

#include <QDateTime>
#include <QFileInfo>
#include <QRegularExpression>
#include <filesystem>

namespace {

struct Walk {
    void visit(const std::filesystem::path &folder)
    {
        throwIfStopped(stop);
        std::error_code error;
        std::vector<std::filesystem::directory_entry> entries;
        for (std::filesystem::directory_iterator each(folder, error), end; !error && each != end; each.increment(error))
            entries.push_back(*each);
        std::sort(entries.begin(), entries.end());

        for (const auto &entry : entries) {
            const QString name = QFile::decodeName(entry.path().filename().c_str());
            if (name.startsWith('.') || entry.is_symlink(error))
                continue;
            if (entry.is_directory(error)) {
                if (!skippedFolders.contains(name) && !std::filesystem::exists(entry.path() / "pyvenv.cfg", error))
                    visit(entry.path());
            } else if (const QString path = QFile::decodeName(entry.path().c_str());
                       entry.is_regular_file(error) && isWanted(path)) {
                found.append(path);
            }
        }
    }

    const QSet<QString> &skippedFolders;
    const std::function<bool(const QString &)> &isWanted;
    const std::stop_token &stop;
    QStringList found = {};
};

}

QString readSourceText(const QString &path)
{
    std::optional<QByteArray> bytes;
    try {
        bytes = readProjectFile(path);
    } catch (const FileError &error) {
        throw ORMSchemaParserError::parseError(error.message());
    }
    if (!bytes)
        throw ORMSchemaParserError::fileNotFound(path);
    if (bytes->contains('\0') || !bytes->isValidUtf8())
        throw ORMSchemaParserError::parseError("Cannot read " + path + ": it is not UTF-8 text");
    return QString::fromUtf8(*bytes).replace("\r\n", "\n");
}

QStringList findSourceFiles(const QString &root, const QSet<QString> &skippedFolders,
                            const std::function<bool(const QString &)> &isWanted, const std::stop_token &stop)
{
    Walk walk { skippedFolders, isWanted, stop };
    walk.visit(QFile::encodeName(root).toStdString());
    return walk.found;
}

size_t sourceState(const QString &root, const std::stop_token &stop)
{
    static const QRegularExpression source(R"(\.(?:php|py|rb|sql|json|[mc]?[jt]s)$)");
    size_t state = 0;
    const auto add = [&state](const QString &path) {
        if (path.contains(source)) {
            const QFileInfo file(path);
            state = qHashMulti(state, path, file.size(), file.lastModified().toMSecsSinceEpoch());
        }
        return false;
    };
    findSourceFiles(root, { "node_modules", "vendor", "dist", "build" }, add, stop);
    return state;
}
