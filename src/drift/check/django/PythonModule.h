#pragma once

#include "drift/check/source/SourceCode.h"

#include <QHash>
#include <QMap>
#include <QStringList>

struct PythonModule;

/// `models.Model` as its words; empty where the tokens are anything else.
QStringList dottedName(SourceTokens tokens);

/// All strings, at any depth.
QStringList stringsIn(SourceTokens tokens);

/// `models.CharField(max_length=5)`
struct PythonCall {
    static std::optional<PythonCall> read(SourceTokens tokens);

    QStringList callee;
    SourceArguments arguments;
};

struct PythonClass {
    /// Null where there is none.
    const PythonClass *innerClass(const QString &innerName) const;

    const PythonModule *module = nullptr;
    QString name;
    bool hasDecorator = false;
    QList<SourceTokens> bases;
    /// Those that stand right in its body, in their order. A method is a name without a value.
    QList<std::pair<QString, SourceTokens>> assignments;
    std::vector<PythonClass> innerClasses;
    /// From their parameters to their end.
    QHash<QString, SourceTokens> methods;
    /// What its `__init__` adds to the arguments with a name.
    QList<std::pair<QString, SourceTokens>> addedArguments;
    /// Its body has an "if" or a loop, so that only a run would tell all that it assigns.
    bool hasConditionalPart = false;
};

struct PythonImport {
    /// Where a relative import starts; empty for an absolute one.
    QString folder;
    QStringList path;
};

/// What a Python file defines at its top level, and what it imports.
struct PythonModule {
    /// Throws ORMSchemaParserError.
    explicit PythonModule(SourceCode source);
    PythonModule(const PythonModule &) = delete;

    SourceCode code;
    std::vector<PythonClass> classes;
    QHash<QString, const PythonClass *> classesByName;
    QHash<QString, SourceTokens> constants;
    QMap<QString, PythonImport> imports;
    QList<PythonImport> starImports;
};
