#pragma once

#include <QStringList>
#include <optional>

/// The link that puts `brin` on the PATH. It asks for no administrator's rights. Another program of that name is neither
/// replaced nor removed.
class CLIToolLink {
public:
    static constexpr auto questionTitle = "Install Command Line Tool";
    static constexpr auto questionText
        = "This will create 'brin' in your PATH so you can run 'brin .' from the terminal.";

    /// What the user is told.
    struct Outcome {
        bool succeeded = false;
        QString title;
        QString text;
    };

    struct Installed {
        QString path;
        /// Where it points, when that is another Brindle's.
        std::optional<QString> foreignTarget;
    };

    /// `programFolder` is where Brindle and its companions lie. The link goes into the first of `systemFolders` that
    /// takes it, else into the home's ".local/bin".
    CLIToolLink(const QString &home, const QString &programFolder, QStringList systemFolders = { "/usr/local/bin" });

    Outcome installCLITool() const;
    Outcome uninstallCLITool() const;

    /// The first of those folders' links that leads to a Brindle.
    std::optional<Installed> installed() const;

private:
    QStringList linkPaths() const;
    QString whatToDoNow(const QString &path) const;
    bool isTheProgramItself(const QString &path) const;
    bool isLinkToBrindle(const QString &path) const;

    QString m_program;
    QStringList m_systemFolders;
    QString m_homeFolder;
};
