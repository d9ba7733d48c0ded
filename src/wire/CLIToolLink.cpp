/*
 * Installs, finds and removes the `brin` command as a symbolic link to the program in the given
 * folder. linkPaths() sets the order for all three: system folders first, the home's folder last.
 * Installing stops at the first place that works, removal visits all of them, and installed()
 * reports the first match. Before a path is touched, isLinkToBrindle() and isTheProgramItself()
 * tell whose it is, so that other files stay as they are.
 */
#include "wire/CLIToolLink.h"

#include <QDir>
#include <QStandardPaths>
#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

static fs::path nativePath(const QString &path) { return QFile::encodeName(path).toStdString(); }

static QString describe(const QString &path, std::error_code error)
{
    return path + ": " + QString::fromStdString(error.message());
}

/// What was at `path` stays until the link exists.
static std::error_code replaceByLink(const QString &path, const QString &target)
{
    // The draft lies in the same folder, so the rename stays within one file system and replaces
    // the old entry in a single step. The process number keeps two running programs from using the
    // same draft.
    const fs::path draft = nativePath(path + ".new-" + QString::number(getpid()));
    std::error_code error, ignored;
    fs::create_symlink(nativePath(target), draft, error);
    if (error)
        return error;
    fs::rename(draft, nativePath(path), error);
    // A failed clean-up is ignored so that the error of the rename is the one reported.
    if (error)
        fs::remove(draft, ignored);
    return error;
}

CLIToolLink::CLIToolLink(const QString &home, const QString &programFolder, QStringList systemFolders)
    : m_program(QDir(programFolder).absoluteFilePath("brin")),
      m_systemFolders(std::move(systemFolders)),
      m_homeFolder(home + "/.local/bin")
{
}

QStringList CLIToolLink::linkPaths() const
{
    QStringList paths;
    // installCLITool() relies on the home's folder being last.
    for (const QString &folder : m_systemFolders + QStringList(m_homeFolder))
        paths.append(folder + "/brin");
    return paths;
}

/// Also to another Brindle, and to one that is no longer there.
bool CLIToolLink::isLinkToBrindle(const QString &path) const
{
    const QFileInfo file(path);
    if (!file.isSymLink())
        return false;
    // exists() follows the link, so this is a link to nothing, and only the text of its target can
    // be judged.
    if (!file.exists())
        return file.symLinkTarget() == m_program || file.symLinkTarget().contains("brindle", Qt::CaseInsensitive);
    // Another copy is known by its neighbour: a link to /opt/x/brin counts if /opt/x/brindle-mcp
    // exists.
    return file == QFileInfo(m_program) || QFileInfo(file.canonicalFilePath()).dir().exists("brindle-mcp");
}

/// When the programs were put right into one of the folders, there is no link to make or to remove there.
bool CLIToolLink::isTheProgramItself(const QString &path) const
{
    const QFileInfo file(path);
    // isFile() follows links too, hence the separate test for one.
    return file.isFile() && !file.isSymLink() && file == QFileInfo(m_program);
}

/// A login of sh or bash puts the home's folder on the PATH by itself if it was there when it began.
static QString howToAddToPath()
{
    const QString shell = QFileInfo(qEnvironmentVariable("SHELL")).fileName();
    if (shell == "fish")
        return "Run \"fish_add_path ~/.local/bin\"";
    if (shell == "zsh")
        return "Run \"echo 'path+=(~/.local/bin)' >>~/.zshrc\" and open a new terminal";
    return "Log in again or add it";
}

QString CLIToolLink::whatToDoNow(const QString &path) const
{
    const QString found = QStandardPaths::findExecutable("brin");
    // A `brin` in an earlier folder of the PATH would hide the new link, so the user is told of
    // it.
    if (!found.isEmpty() && QFileInfo(found) != QFileInfo(m_program))
        return "Installed to: " + path + "\n'brin' still starts " + found + ", which comes first on your PATH.";
    if (path.startsWith(m_homeFolder + '/') && !qEnvironmentVariable("PATH").split(':').contains(m_homeFolder))
        return "Installed to: " + path + "\nThat folder is not on your PATH yet. " + howToAddToPath()
            + ", then use 'brin .' from the terminal.";
    return "You can now use 'brin .' from the terminal.\nInstalled to: " + path;
}

CLIToolLink::Outcome CLIToolLink::installCLITool() const
{
    if (!QFileInfo(m_program).isFile())
        return { false, "CLI binary not found", "The brin binary was not found beside Brindle." };

    QString failure;
    const QStringList paths = linkPaths();
    for (const QString &path : paths) {
        // Only the home's folder is created, and only once the system folders have failed.
        if (path == paths.last())
            QDir().mkpath(m_homeFolder);
        // exists() is false for a link to nothing, which still occupies the path.
        const bool isFree = !QFileInfo::exists(path) && !QFileInfo(path).isSymLink();
        if (!isFree && !isLinkToBrindle(path) && !isTheProgramItself(path)) {
            failure = path + " is not Brindle's. Move it away, then install again.";
            continue;
        }
        // Where the program itself lies, linking would replace it with a link to itself, so this
        // counts as done.
        const std::error_code error = isTheProgramItself(path) ? std::error_code() : replaceByLink(path, m_program);
        if (!error)
            return { true, "CLI Tool Installed", whatToDoNow(path) };
        // Each failure overwrites the one before, so the message speaks of the last path, the one
        // in the home's folder.
        failure = "Could not create " + describe(path, error);
    }
    return { false, "Installation Failed", failure };
}

CLIToolLink::Outcome CLIToolLink::uninstallCLITool() const
{
    bool removedOne = false;
    QStringList failures;
    for (const QString &path : linkPaths()) {
        if (!isLinkToBrindle(path))
            continue;
        std::error_code error;
        // Removes the link and not the file it leads to.
        removedOne |= fs::remove(nativePath(path), error);
        if (error)
            failures.append("Could not remove " + describe(path, error));
    }
    // One failure makes the whole result a failure, even if other links were removed.
    if (!failures.isEmpty())
        return { false, "Removal Failed", failures.join('\n') };
    if (removedOne)
        return { true, "CLI Tool Removed", "The 'brin' command has been removed." };
    return { true, "No CLI Tool Found", "No symlink was found to remove." };
}

std::optional<CLIToolLink::Installed> CLIToolLink::installed() const
{
    for (const QString &path : linkPaths()) {
        const QFileInfo file(path);
        // A link to nothing is no installation, although uninstallCLITool() would remove it.
        if (!file.isFile() || (!isLinkToBrindle(path) && !isTheProgramItself(path)))
            continue;
        const bool isOther = file != QFileInfo(m_program);
        // The target is given only when the link leads to a different copy than this one.
        return Installed { path, isOther ? std::optional(file.symLinkTarget()) : std::nullopt };
    }
    return std::nullopt;
}
