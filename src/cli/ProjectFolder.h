#pragma once

#include <QHash>
#include <QProcessEnvironment>
#include <optional>

/// A project's files and variables. A file is named relative to the folder.
class ProjectFolder {
public:
    ProjectFolder(const QString &path, QProcessEnvironment environment);

    const QString &path() const { return m_path; }
    QString absolutePath(const QString &file) const;
    QString relativePath(const QString &file) const;

    /// The first that exists. A name that ends in ".*" stands for those of a script or of JSON.
    std::optional<QString> firstFile(const QStringList &names) const;
    /// Empty for what is missing, no regular file, or too large to be a configuration.
    QString read(const QString &file) const;

    /// From the environment, else from the first of the ".env" files that has it.
    std::optional<QString> variable(const QString &name) const;
    bool isInEnvironment(const QString &name) const { return m_environment.contains(name); }
    /// What one file of the ".env" kind defines.
    QHash<QString, QString> variablesIn(const QString &file) const;
    /// All of that kind at the folder's top, but for samples.
    QStringList variableFiles() const;
    /// Rails lets the most special file win, the others the most general one.
    void orderVariablesAsRails();
    /// Where APP_ENV was set before and there is a file for it, Laravel reads only that one.
    void chooseVariablesAsLaravel();

private:
    struct Definition {
        QString text;
        bool mayNameOthers = true;
    };

    void loadVariables(const QStringList &files);
    std::optional<QString> expand(const QString &name, QStringList inProgress, int &stepsLeft) const;
    QString expandReferences(const QString &text, const QStringList &inProgress, int &stepsLeft) const;

    QString m_path;
    QProcessEnvironment m_environment;
    QHash<QString, Definition> m_definitions;
};
