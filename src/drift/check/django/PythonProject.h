#pragma once

#include "drift/check/django/PythonModule.h"

#include <QSet>
#include <map>
#include <stop_token>

/// What a name stands for, once imports and aliases are followed.
struct PythonMeaning {
    /// Its last word where it is defined.
    QString name;
    /// From which a name is imported that is defined outside the project: "django".
    QString package = {};
    const PythonClass *definedClass = nullptr;
    /// Of a constant.
    SourceTokens value;
};

/// The Python files of a project. Each is read when it is first needed, which may throw ORMSchemaParserError.
class PythonProject {
public:
    PythonProject(const QString &root, std::stop_token stop);

    const QString &root() const { return m_root; }
    const QStringList &paths() const { return m_paths; }
    /// Null where the project has no such file.
    const PythonModule *module(const QString &path);
    /// Whether another file bears its name, without which it is hardly ever loaded.
    bool isNamedElsewhere(const QString &path);

    PythonMeaning lookUp(const PythonModule &module, const QStringList &name);
    /// The class of "shop.routers.MainRouter", and after it those that it inherits from. Empty outside the project.
    QList<const PythonClass *> classesOf(const QString &dottedPath);
    /// The value of the constant that the tokens name; else the tokens themselves.
    SourceTokens valueOf(const PythonModule &module, SourceTokens tokens);
    /// Those of the project's classes that the module defines or imports.
    QList<const PythonClass *> classesIn(const PythonModule &module);

private:
    using Visited = QSet<std::pair<const PythonModule *, QString>>;

    PythonMeaning lookUp(const PythonModule &module, const QStringList &name, Visited &visited);
    PythonMeaning follow(const PythonImport &target, Visited &visited);
    const PythonModule *imported(const QString &folder, const QStringList &path);
    void findNamingFiles();

    QString m_root;
    std::stop_token m_stop;
    QStringList m_paths;
    /// By every ending of the dotted name, because nobody tells which folders are on Python's search path.
    QHash<QString, QString> m_pathsByName;
    std::map<QString, std::unique_ptr<PythonModule>> m_modules;
    /// By the name under which a file is imported: two of the files that have the word are enough.
    QHash<QStringView, QStringList> m_namingFiles;
};
