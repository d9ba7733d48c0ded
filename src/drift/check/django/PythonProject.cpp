#include "drift/check/django/PythonProject.h"

#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

#include <QFileInfo>
#include <QRegularExpression>

PythonProject::PythonProject(const QString &root, std::stop_token stop) : m_root(root), m_stop(std::move(stop))
{
    static const QSet<QString> skippedDirectories {
        "node_modules", "venv", "__pycache__", "migrations", "dist", "build"
    };
    m_paths
        = findSourceFiles(root, skippedDirectories, [](const QString &path) { return path.endsWith(u".py"); }, m_stop);

    for (const QString &path : std::as_const(m_paths)) {
        m_modules[path] = nullptr;
        QStringList words = path.chopped(3).sliced(root.lastIndexOf('/') + 1).split('/');
        if (words.last() == u"__init__")
            words.removeLast();
        for (; !words.isEmpty(); words.removeFirst()) {
            QString &chosen = m_pathsByName[words.join('.')];
            if (chosen.isEmpty() || path.count('/') < chosen.count('/'))
                chosen = path;
        }
    }
}

const PythonModule *PythonProject::module(const QString &path)
{
    throwIfStopped(m_stop);
    const auto found = m_modules.find(path);
    if (found == m_modules.end())
        return nullptr;
    if (!found->second)
        found->second = std::make_unique<PythonModule>(SourceCode::read(path, SourceLanguage::python));
    return found->second.get();
}

bool PythonProject::hasText(const QRegularExpression &text, const QString &except) const
{
    return std::ranges::any_of(m_paths, [&](const QString &path) {
        throwIfStopped(m_stop);
        return path != except && QString::fromUtf8(readProjectFile(path).value_or("")).contains(text);
    });
}

bool PythonProject::isNamedElsewhere(const QString &path) const
{
    const QFileInfo file(path);
    const bool isNamedByFolder = file.baseName() == u"__init__" || file.baseName() == u"models";
    const QString name = isNamedByFolder ? QFileInfo(file.path()).fileName() : file.baseName();
    return hasText(QRegularExpression("(?m)^[^#\n]*\\b" + QRegularExpression::escape(name) + "\\b"), path);
}

const PythonModule *PythonProject::imported(const QString &folder, const QStringList &path)
{
    if (folder.isEmpty())
        return module(m_pathsByName.value(path.join('.')));
    const QString stem = (QStringList { folder } + path).join('/');
    const PythonModule *package = module(stem + "/__init__.py");
    return package ? package : module(stem + ".py");
}

PythonMeaning PythonProject::follow(const PythonImport &target, Visited &visited)
{
    for (qsizetype length = target.path.size() - 1; length >= 0; --length) {
        if (const PythonModule *source = imported(target.folder, target.path.first(length)))
            return lookUp(*source, target.path.sliced(length), visited);
    }
    return { target.path.value(target.path.size() - 1), target.path.value(0) };
}

PythonMeaning PythonProject::lookUp(const PythonModule &module, const QStringList &name, Visited &visited)
{
    constexpr qsizetype mostSteps = 500;
    if (name.isEmpty())
        return {};
    if (visited.contains({ &module, name[0] }) || visited.size() > mostSteps)
        return { name.last() };
    visited.insert({ &module, name[0] });

    const QStringList rest = name.sliced(1);
    if (const PythonClass *found = module.classesByName.value(name[0]))
        return { name.last(), {}, rest.isEmpty() ? found : found->innerClass(name.last()) };
    if (const auto constant = module.constants.find(name[0]); constant != module.constants.end()) {
        if (const QStringList alias = dottedName(*constant);
            !alias.isEmpty() && alias[0] != u"True" && alias[0] != u"False")
            return lookUp(module, alias + rest, visited);
        return { name.last(), {}, nullptr, rest.isEmpty() ? *constant : SourceTokens() };
    }
    if (const auto target = module.imports.find(name[0]); target != module.imports.end())
        return follow({ target->folder, target->path + rest }, visited);
    for (const PythonImport &target : module.starImports) {
        const PythonMeaning meaning = follow({ target.folder, target.path + name }, visited);
        if (meaning.definedClass || !meaning.value.empty())
            return meaning;
    }
    return { name.last() };
}

PythonMeaning PythonProject::lookUp(const PythonModule &module, const QStringList &name)
{
    Visited visited;
    return lookUp(module, name, visited);
}

SourceTokens PythonProject::valueOf(const PythonModule &module, SourceTokens tokens)
{
    const SourceTokens value = lookUp(module, dottedName(tokens)).value;
    return value.empty() ? tokens : value;
}

QList<const PythonClass *> PythonProject::classesIn(const PythonModule &module)
{
    QList<const PythonModule *> sources { &module };
    for (const PythonImport &target : module.starImports)
        sources << imported(target.folder, target.path);
    sources.removeAll(nullptr);

    QList<const PythonClass *> classes;
    for (const PythonModule *source : std::as_const(sources)) {
        for (const PythonClass &each : source->classes)
            classes << &each;
    }
    for (const QString &name : module.imports.keys())
        classes << lookUp(module, { name }).definedClass;
    classes.removeAll(nullptr);
    return classes;
}
