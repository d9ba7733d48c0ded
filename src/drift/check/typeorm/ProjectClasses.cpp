/*
 * Sorts the TypeScript and JavaScript files of a project by a quick pattern search, and reads them
 * as tokens only on demand. The constructor fills the lists of entity and option files, the
 * connection names and the index from declared names to files, on which the later lookups rest.
 * Tokens and classes are read at first use and then kept. withInheritance climbs from class to
 * class through baseOf, which resolves a base by the imports of the file that extends it. Packages
 * from outside are gathered along the way, so packagesWithEntities belongs after the entities have
 * been read and merged.
 */
#include "drift/check/typeorm/ProjectClasses.h"

#include "drift/check/source/ConfigOption.h"
#include "drift/check/source/SourceFiles.h"
#include "drift/check/typeorm/Support.h"
#include "drift/check/typeorm/Unclear.h"
#include "platform/waiting/Stopping.h"

#include <QDir>
#include <QRegularExpression>

namespace typeorm {

namespace {

// Ends the climb in withInheritance where classes extend each other in a circle. The count is
// raised before it is compared, so at most 99 bases are merged.
constexpr int mostAncestors = 100;
// 16 MiB, or 16777216 bytes. What a larger file declares further on is not found by the pattern
// search.
constexpr qint64 searchedBytes = 16 << 20;

/// Tests declare entities of their own, which no database of the program has.
bool isSourceFile(const QString &path)
{
    // Takes "user.entity.ts" and "db.MJS", but neither "user.spec.ts" nor "types.d.ts". Case is
    // ignored only from (?i) on, so the excluded words must be in lower case.
    static const QRegularExpression ending(R"((?<!\.d|\.spec|\.e2e-spec|\.test)\.(?i)[mc]?[tj]s\z)");
    return path.contains(ending);
}

/// What the path of a module has before its ending. It is named relative to the file, or through an alias such as "@/".
QString modulePath(QString module, const QString &importer)
{
    // From "/p/src/a.ts", "./user.js" becomes "/p/src/user", and "@/users/user" becomes
    // "/users/user". The second is only the tail of a path, so callers have to compare it as a
    // part and not as a whole.
    static const QRegularExpression alias("^[^/]*/"), ending(R"(\.[mc]?[jt]s$)");
    module.remove(ending);
    return module.startsWith('.') ? QDir::cleanPath(importer + "/../" + module) : '/' + module.remove(alias);
}

/// Whatever it holds: most files are no concern of ours, and must not fail the check.
QString roughText(const QString &path)
{
    // Latin-1 gives a character for any byte, so decoding cannot fail. A file that does not open
    // counts as empty and matches nothing.
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromLatin1(file.read(std::min(file.size(), searchedBytes)))
                                          : QString();
}

// The endings cover ManyToOne and OneToOne, OneToMany and ManyToMany.
bool isRelation(const Decorator &decorator)
{
    return decorator.name.endsWith(u"ToOne") || decorator.name.endsWith(u"ToMany");
}

bool isJoin(const Decorator &decorator) { return decorator.name == u"JoinColumn" || decorator.name == u"JoinTable"; }

// "JoinColumn" has the same ending but belongs to a relation, hence the exclusion.
bool isColumn(const Decorator &decorator) { return decorator.name.endsWith(u"Column") && !isJoin(decorator); }

/// Where a class maps a property anew, TypeORM keeps the column or relation of its base. Only a relation's target is
/// the child's, and its unique keys are added.
void inheritMapping(Member &child, Member &base)
{
    // A decorator of the project that could not be resolved counts as a column too.
    if (!base.ownDecorator.isEmpty() || std::ranges::any_of(base.decorators, isColumn)) {
        // Has to run before the removal below: a unique column becomes a plain `@Unique`, which is
        // no longer a column and so stays on the child.
        for (Decorator &decorator : child.decorators) {
            if (isColumn(decorator) && decorator.options.is(u"unique", u"true"))
                decorator = { .name = u"Unique" };
        }
        child.decorators.removeIf(isColumn);
    }
    const auto relation = std::ranges::find_if(base.decorators, isRelation);
    if (relation == base.decorators.end())
        return;
    // Only the arguments move to the base's relation. Its options, such as `onDelete`, stay those
    // of the base.
    if (const auto anew = std::ranges::find_if(child.decorators, isRelation); anew != child.decorators.end())
        relation->arguments = anew->arguments;
    // The base's relation now speaks for both, so the child's own would map the property twice.
    child.decorators.removeIf([](const Decorator &each) { return isRelation(each) || isJoin(each); });
}

/// The entity's own default counts, unless JavaScript holds it for false.
void takeDefault(Member &inherited, const Member &own)
{
    // The empty word stands for a column without any default; an empty string literal is caught by
    // the second test below.
    static const QStringList falseWords { "", "null", "undefined", "false", "0" };
    const auto column = std::ranges::find_if(own.decorators, isColumn);
    if (column == own.decorators.end())
        return;
    const SourceTokens value = column->options[u"default"];
    if (falseWords.contains(sourceText(value)) || stringValue(value) == "")
        return;
    // The entity's default goes in front of one that the base may have, which is left in the list.
    for (Decorator &decorator : inherited.decorators) {
        if (isColumn(decorator))
            decorator.options.named.prepend({ u"default", value });
    }
}

}

// The members are initialised in the order of their declaration. The root has to be set before the
// body runs, since isInTestFolder cuts it off the paths.
ProjectClasses::ProjectClasses(const ORMProject &project, const std::stop_token &stop)
    : m_root(project.root),
      m_configuredFile(QDir(project.root).filePath(project.configPath)),
      m_files(findSourceFiles(project.root, { "node_modules", "dist", "build", "coverage", "e2e", "__tests__" },
                              isSourceFile, stop))
{
    // The first pattern also takes `@ChildEntity(` and `@orm.Entity(`. The last captures the
    // second argument as written, so `forFeature([Log], 'logs')` gives 'logs' with its quotes, and
    // `forFeature([Log])` gives an empty name.
    static const QRegularExpression entity(R"(@(?:\w+\.)?\w*Entity\s*\()"),
        options(
            R"(\bTypeOrmModule\.forRoot|\b(?:namingStrategy|entityPrefix|(?:migrations|metadata)TableName)\s*[:,}])"),
        declaration(R"((?m)(?:\bclass|^export (?:const|function))\s+([\w$]+))"),
        registration(R"(\bTypeOrmModule\.forFeature\(\s*\[[^\]]*\]\s*(?:,\s*([^\s,)][^,)]*))?)");
    // One file can land in several lists. The stop request is looked at once per file, so
    // cancelling waits for one file at most.
    for (const QString &path : std::as_const(m_files)) {
        throwIfStopped(stop);
        const QString text = roughText(path);
        if (text.contains(entity))
            m_entityFiles.append(path);
        if (text.contains(options))
            m_optionFiles.append(path);
        for (const QRegularExpressionMatch &match : registration.globalMatch(text)) {
            if (!isInTestFolder(path))
                m_connections.insert(match.captured(1));
        }
        for (const QRegularExpressionMatch &match : declaration.globalMatch(text)) {
            // Files come one after another, so a path already noted for this name can only be the
            // last. Without the test, a name found twice in one file would look ambiguous to
            // callers that want exactly one path.
            if (QStringList &paths = m_filesByName[match.captured(1)]; !paths.endsWith(path))
                paths.append(path);
        }
    }
    // Comes last, because following imports needs the finished name index and the list of entity
    // files.
    chooseOptionFiles();
}

bool ProjectClasses::isInTestFolder(const QString &path) const
{
    static const QRegularExpression testFolder("/tests?/");
    // Only the part below the root counts; otherwise a project that itself lies in a folder "test"
    // would be all tests. The path must not be shorter than the root.
    return path.sliced(m_root.size()).contains(testFolder);
}

bool ProjectClasses::isOfOtherDatabase(const QString &className, const QString &path)
{
    if (isInTestFolder(path))
        return true;
    // Without a configured file there is no list to judge by, and the class is taken as the
    // project's.
    if (!m_optionFiles.contains(m_configuredFile))
        return false;
    const SourceTokens listed = option(m_configuredFile, u"entities");
    // A pattern can mean any class, and so can a name that the project does not declare.
    const auto mayBeIt = [&](SourceTokens item) {
        // The name is resolved through the imports first, so that it is compared as it was
        // declared.
        const QString name = resolveImport(tokensOf(m_configuredFile), item[0].text).name;
        return item.size() > 1 || !item[0].isWord() || name == className || !m_filesByName.contains(name);
    };
    // Only a list written out can rule a class out. With `[User, Order]`, both declared in the
    // project, Log is of another database; with `[User, ...more]` it is not. An empty list is set
    // apart, since none_of over nothing is true and would exclude every class.
    const bool isList = startsWith(listed, { u"[" }) && !listed[0].children.empty();
    return isList && std::ranges::none_of(listItems(listed), mayBeIt);
}

void ProjectClasses::chooseOptionFiles()
{
    static const QRegularExpression makesDataSource(R"(\bnew\s+(?:\w+\.)?DataSource\s*\()");
    const bool isFile = QFileInfo(m_configuredFile).isFile();
    // A file that makes the DataSource itself shows by its imports where options can come from.
    // Otherwise they may stand anywhere outside the test folders.
    if (isFile && roughText(m_configuredFile).contains(makesDataSource)) {
        const QStringList imported = withImports(m_configuredFile);
        m_optionFiles.removeIf([&](const QString &path) { return !imported.contains(path); });
    } else {
        m_optionFiles.removeIf([this](const QString &path) { return isInTestFolder(path); });
    }
    // Removed and put back in front, so that the configured file is there exactly once and first,
    // even if the pattern for options did not find it.
    m_optionFiles.removeAll(m_configuredFile);
    if (isFile)
        m_optionFiles.prepend(m_configuredFile);
}

SourceTokens ProjectClasses::option(const QString &optionFile, QStringView name)
{
    // `TypeOrmModule.forRoot({ name: 'audit' })` opens another database.
    const auto isOfOther = [](SourceTokens call) {
        // Looks for a callee followed by its parentheses, as in `forRoot(...)`.
        if (call.size() < 2 || !call.back().isGroup('('))
            return false;
        const QStringView callee = call[call.size() - 2].text;
        const SourceTokens itsName = SourceArguments(call.back().children[0].children, u":")[u"name"];
        // The prefix also covers `forRootAsync`. A name that is not a plain string counts as that
        // of another database, too.
        return (callee.startsWith(u"forRoot") || callee == u"DataSource") && !itsName.empty()
            && stringValue(itsName) != "default";
    };
    // The configured file is the one the user chose, so its options count whatever name the
    // DataSource has.
    if (isConfigured(optionFile))
        return configOption(tokensOf(optionFile), name);
    return configOption(tokensOf(optionFile), name, isOfOther);
}

QStringList ProjectClasses::withImports(const QString &path) const
{
    // The first group holds the names in braces, the second the module. The alias pattern takes
    // "@/db", "~/db" and "src/db", but not "@app/common". Dropping "/index" along with the ending
    // lets "./db" find "db/index.ts".
    static const QRegularExpression import(R"((?:\{([^{}]*)\}\s*)?\b(?:from|import|require)\b[\s(]*['"]([^'"]+)['"])"),
        alias("^(?:[@~]|[^@./][^/]*)/"), ending(R"((?:/index)?\.\w+$)");
    QHash<QString, QString> files;
    for (const QString &file : m_files)
        files.insert(QString(file).remove(ending), file);

    QStringList paths { path };
    // The list is also the queue: it grows while it is walked, so an index is used and the
    // importer is copied. A path is added only once, which ends circular imports.
    for (qsizetype next = 0; next < paths.size(); ++next) {
        const QString importer = paths[next];
        for (const QRegularExpressionMatch &match : import.globalMatch(roughText(importer))) {
            const QString module = match.captured(2), sought = modulePath(module, importer);
            QStringList found { files.value(sought) };
            // An alias does not tell its folder, so "@/config/db" takes each file whose path ends
            // with "/config/db".
            if (module.contains(alias)) {
                for (const auto &[name, file] : files.asKeyValueRange())
                    found << (name.endsWith(sought) ? file : QString());
            } else if (!module.startsWith('.')) {
                // Only the names tell whether "@app/common" is a package or a part of the project.
                for (const QString &name : match.captured(1).split(','))
                    found << filesDefining({ name.simplified().section(' ', 0, 0), module }, importer);
            }
            // Lookups that failed left empty strings here.
            for (const QString &each : std::as_const(found)) {
                if (!each.isEmpty() && !paths.contains(each) && !m_entityFiles.contains(each))
                    paths << each;
            }
        }
    }
    return paths;
}

// Adding to a std::map leaves its other entries in place, so reading one file does not move the
// source code of another.
SourceTokens ProjectClasses::tokensOf(const QString &path)
{
    auto known = m_sources.find(path);
    if (known == m_sources.end())
        known = m_sources.emplace(path, SourceCode::read(path, SourceLanguage::typeScript)).first;
    return known->second.tokens();
}

// The reference stays good while further files are read, as std::map does not move its entries.
// withInheritance relies on it when it climbs from one base to the next.
const QList<DecoratedClass> &ProjectClasses::classesIn(const QString &path)
{
    const auto [place, isNew] = m_classes.try_emplace(path);
    if (isNew) {
        place->second = readClasses(tokensOf(path), path.section('/', -1));
        for (DecoratedClass &each : place->second) {
            for (Member &member : each.members) {
                followOwnDecorator(member, path);
                const auto relation = std::ranges::find_if(member.decorators, isRelation);
                // In `() => User` the last token is the class.
                if (relation != member.decorators.end() && !relation->arguments.isEmpty())
                    notePackageOf(relation->arguments.first().back().text, path);
            }
        }
    }
    return place->second;
}

void ProjectClasses::followOwnDecorator(Member &member, const QString &path)
{
    member.ownDecorator = ownColumnDecorator(member, tokensOf(path));
    if (member.ownDecorator.isEmpty())
        return;
    const Import import = resolveImport(tokensOf(path), member.ownDecorator);
    // Without a module the function is sought in this file. If none or several files could define
    // it, the name stays in ownDecorator, and inheritMapping treats the member as a column.
    const QStringList files = import.module.isEmpty() ? QStringList { path } : filesDefining(import, path);
    if (files.size() != 1)
        return;
    // Replaced where it stood, which keeps the order of the decorators. The search relies on
    // ownDecorator being the name of one of them.
    if (const auto made = madeDecorator(tokensOf(files.first()), import.name)) {
        *std::ranges::find(member.decorators, QStringView(member.ownDecorator), &Decorator::name) = *made;
        member.ownDecorator.clear();
    }
}

QStringList ProjectClasses::filesDefining(const Import &import, const QString &importer) const
{
    QStringList paths = m_filesByName.value(import.name);
    if (import.module.isEmpty() && paths.contains(importer))
        return { importer };
    // A sole candidate is taken whatever the import says. Among several, "/p/src/user" keeps
    // "/p/src/user.ts" and "/p/src/user/index.ts"; the added '.' or '/' keeps "/p/src/user-log.ts"
    // out.
    if (paths.size() > 1) {
        const QString module = modulePath(import.module, importer);
        paths.removeIf(
            [&](const QString &each) { return !each.contains(module + '.') && !each.contains(module + '/'); });
    }
    return paths;
}

void ProjectClasses::notePackageOf(QStringView className, const QString &importer)
{
    // A module such as "@app/common" can be a part of the project, so it counts as a package only
    // if no file here defines the class.
    const Import import = resolveImport(tokensOf(importer), className);
    if (!import.module.isEmpty() && !import.module.startsWith('.') && import.module != u"typeorm"
        && filesDefining(import, importer).isEmpty())
        m_packages.insert(import.module);
}

QSet<QString> ProjectClasses::packagesWithEntities()
{
    for (const QString &path : std::as_const(m_optionFiles)) {
        for (const SourceTokens item : listItems(option(path, u"entities"))) {
            // Takes a plain name, or the last token of a spread such as `...auditEntities`.
            if (item.size() == 1 || item.front().is(u"..."))
                notePackageOf(item.back().text, path);
        }
    }
    return m_packages;
}

// Null means that there is nothing more to merge; a base that cannot be found for certain throws
// Unclear instead. `path` changes only on success.
const DecoratedClass *ProjectClasses::baseOf(const DecoratedClass &child, QString &path)
{
    if (child.base.empty())
        return nullptr;
    const Import base = resolveImport(tokensOf(path), child.base[0].text);
    if (base.module == u"typeorm")
        return nullptr;
    const QStringList paths = filesDefining(base, path);
    if (paths.size() == 1) {
        const QList<DecoratedClass> &classes = classesIn(paths.first());
        if (const auto found = std::ranges::find(classes, base.name, &DecoratedClass::name); found != classes.end()) {
            path = paths.first();
            return &*found;
        }
    }
    // A `BaseEntity` that is neither imported nor declared in the project ends the chain without a
    // complaint.
    if (paths.isEmpty() && base.name == u"BaseEntity" && base.module.isEmpty())
        return nullptr;
    // Noted before the throw, so that the package is known even though the entity stays unclear.
    notePackageOf(child.base[0].text, path);
    throw Unclear("the base class " + base.name, child.fileName);
}

DecoratedClass ProjectClasses::withInheritance(DecoratedClass entity, QString path)
{
    // A base that is not found ends the climb but not the merge: the members gathered so far stay,
    // and the reason goes into unclearBase.
    const auto next = [&](const DecoratedClass &child) -> const DecoratedClass * {
        try {
            return baseOf(child, path);
        } catch (const Unclear &reason) {
            entity.unclearBase = errorMessage(reason);
            return nullptr;
        }
    };
    // Kept apart, because entity.members grows with each base and inheritMapping strips its
    // columns, while takeDefault still needs them.
    const QList<Member> own = entity.members;
    int ancestors = 0;
    for (const DecoratedClass *base = next(entity); base && ++ancestors < mostAncestors; base = next(*base)) {
        // A copy, since the merge changes members and the cached class may be the base of other
        // entities.
        QList<Member> inherited = base->members;
        for (Member &member : inherited) {
            for (Member &later : entity.members) {
                if (later.name == member.name)
                    inheritMapping(later, member);
            }
            for (const Member &redeclared : std::as_const(own)) {
                if (redeclared.name == member.name)
                    takeDefault(member, redeclared);
            }
        }
        // The farthest base comes first: C extending B extending A gives the members of A, B, C. A
        // property mapped anew stays in the list twice, the later one with what inheritMapping
        // left it.
        entity.members = inherited + entity.members;
        for (const Decorator &decorator : base->decorators) {
            if (decorator.name != u"Entity")
                entity.decorators.append(decorator);
            else if (entity.decorator(u"ChildEntity") && !entity.entity()) {
                // A `@ChildEntity` shares a table, so it takes the nearest `@Entity` above it. For
                // other classes that of a base is dropped.
                entity.decorators.append(decorator);
                entity.tableClass = base->name;
            }
        }
    }
    return entity;
}

}
