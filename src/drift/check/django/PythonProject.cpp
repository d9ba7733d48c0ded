/*
 * Finds a project's Python files, parses them on demand and resolves names across them. The
 * constructor only lists the paths and indexes them by name; `module` parses a file at its first
 * request and keeps it. `lookUp` searches one module and `follow` carries an import into the next;
 * they call each other and share a set of visited names that ends circular imports. The classes
 * and token spans they give belong to the stored modules and hold as long as the project does.
 */
#include "drift/check/django/PythonProject.h"

#include "drift/check/source/SourceFiles.h"
#include "platform/files/Files.h"
#include "platform/waiting/Stopping.h"

/// "order" for shop/order.py, and for shop/order/models.py too.
static QStringView importedName(QStringView path)
{
    path.chop(3);
    if (path.endsWith(u"/__init__") || path.endsWith(u"/models"))
        path.truncate(path.lastIndexOf('/'));
    return path.sliced(path.lastIndexOf('/') + 1);
}

PythonProject::PythonProject(const QString &root, std::stop_token stop) : m_root(root), m_stop(std::move(stop))
{
    static const QSet<QString> skippedDirectories {
        "node_modules", "venv", "__pycache__", "migrations", "dist", "build"
    };
    m_paths
        = findSourceFiles(root, skippedDirectories, [](const QString &path) { return path.endsWith(u".py"); }, m_stop);

    for (const QString &path : std::as_const(m_paths)) {
        m_modules[path] = nullptr;
        // The root folder's own name is kept: with the root /work/shop, /work/shop/order/models.py
        // gives shop.order.models, and the loop below adds order.models and models.
        QStringList words = path.chopped(3).sliced(root.lastIndexOf('/') + 1).split('/');
        if (words.last() == u"__init__")
            words.removeLast();
        for (; !words.isEmpty(); words.removeFirst()) {
            QString &chosen = m_pathsByName[words.join('.')];
            // Of two files with the same ending, the one with fewer folders wins; at equal depth
            // the first one stays.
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
    // A null entry is a known file that has not been parsed yet. If parsing throws, it stays null
    // and the next call tries again.
    if (!found->second)
        found->second = std::make_unique<PythonModule>(SourceCode::read(path, SourceLanguage::python));
    return found->second.get();
}

void PythonProject::findNamingFiles()
{
    // The keys are views into the strings of `m_paths`, which therefore may not change afterwards.
    for (const QString &path : std::as_const(m_paths))
        m_namingFiles[importedName(path)];
    for (const QString &path : std::as_const(m_paths)) {
        throwIfStopped(m_stop);
        // The added line break closes the last word, since a word is looked up only at the
        // character after it.
        const QString text = QString::fromUtf8(readProjectFile(path).value_or("")) + '\n';
        bool isComment = false;
        for (qsizetype start = 0, end = 0; end < text.size(); ++end) {
            if (text[end].isLetterOrNumber() || text[end] == '_')
                continue;
            const auto files = m_namingFiles.find(QStringView(text).sliced(start, end - start));
            // Plain text is searched, so a name within a string counts, as in "shop.order". Two
            // files are enough, as at least one of them is not the file asked about.
            if (!isComment && files != m_namingFiles.end() && files->size() < 2 && !files->contains(path))
                *files << path;
            isComment = text[end] == '#' || (isComment && text[end] != '\n');
            start = end + 1;
        }
    }
}

bool PythonProject::isNamedElsewhere(const QString &path)
{
    if (m_namingFiles.isEmpty())
        findNamingFiles();
    return std::ranges::any_of(m_namingFiles.value(importedName(path)),
                               [&path](const QString &each) { return each != path; });
}

const PythonModule *PythonProject::imported(const QString &folder, const QStringList &path)
{
    if (folder.isEmpty())
        return module(m_pathsByName.value(path.join('.')));
    // For `from . import x` the path can be empty, and the stem is then the folder itself.
    const QString stem = (QStringList { folder } + path).join('/');
    const PythonModule *package = module(stem + "/__init__.py");
    return package ? package : module(stem + ".py");
}

PythonMeaning PythonProject::follow(const PythonImport &target, Visited &visited)
{
    // The longest module path goes first, and at least one word is left as the name:
    // shop.order.Order tries shop.order for `Order`, then shop for `order.Order`. The first module
    // found decides, even if it lacks the name.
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
        // `Base = models.Model` is an alias, so `Base.x` goes on as `models.Model.x`. `True` and
        // `False` look like names too but are values.
        if (const QStringList alias = dottedName(*constant);
            !alias.isEmpty() && alias[0] != u"True" && alias[0] != u"False")
            return lookUp(module, alias + rest, visited);
        return { name.last(), {}, nullptr, rest.isEmpty() ? *constant : SourceTokens() };
    }
    if (const auto target = module.imports.find(name[0]); target != module.imports.end())
        return follow({ target->folder, target->path + rest }, visited);
    for (const PythonImport &target : module.starImports) {
        const PythonMeaning meaning = follow({ target.folder, target.path + name }, visited);
        // `follow` gives a name even where it finds nothing, so only a class or a value ends the
        // search.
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

QList<const PythonClass *> PythonProject::classesOf(const QString &dottedPath)
{
    Visited visited;
    QList<const PythonClass *> classes { follow({ {}, dottedPath.split('.') }, visited).definedClass };
    // The list grows during the walk, hence the index. `C(A, B)` with `A(Base)` gives C, A, B,
    // Base; `contains` keeps circular inheritance from running forever.
    for (qsizetype next = 0; next < classes.size(); ++next) {
        for (const SourceTokens name : classes[next] ? classes[next]->bases : QList<SourceTokens>()) {
            const PythonClass *base = lookUp(*classes[next]->module, dottedName(name)).definedClass;
            if (!classes.contains(base))
                classes << base;
        }
    }
    classes.removeAll(nullptr);
    return classes;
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
    // Imported modules and names from outside the project give null here and drop out below.
    for (const QString &name : module.imports.keys())
        classes << lookUp(module, { name }).definedClass;
    classes.removeAll(nullptr);
    return classes;
}
