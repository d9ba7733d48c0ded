#include "drift/check/typeorm/ProjectClasses.h"

#include "drift/check/source/SourceFiles.h"
#include "drift/check/typeorm/Support.h"
#include "drift/check/typeorm/Unclear.h"
#include "platform/waiting/Stopping.h"

#include <QDir>
#include <QRegularExpression>

namespace typeorm {

namespace {

constexpr int mostAncestors = 100;
constexpr qint64 searchedBytes = 16 << 20;

bool isSourceFile(const QString &path)
{
    static const QRegularExpression ending(R"((?<!\.d)\.(?i)[mc]?[tj]s\z)");
    return path.contains(ending);
}

/// Whatever it holds: most files are no concern of ours, and must not fail the check.
QString roughText(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromLatin1(file.read(std::min(file.size(), searchedBytes)))
                                          : QString();
}

}

ProjectClasses::ProjectClasses(const QString &root, const std::stop_token &stop)
{
    static const QRegularExpression entity(R"(@(?:\w+\.)?Entity\s*\()"), declaration(R"(\bclass\s+([\w$]+))");
    for (const QString &path :
         findSourceFiles(root, { "node_modules", "dist", "build", "coverage" }, isSourceFile, stop)) {
        throwIfStopped(stop);
        const QString text = roughText(path);
        if (text.contains(entity))
            m_entityFiles.append(path);
        for (const QRegularExpressionMatch &match : declaration.globalMatch(text)) {
            if (QStringList &paths = m_filesByClassName[match.captured(1)]; !paths.endsWith(path))
                paths.append(path);
        }
    }
}

const ProjectClasses::File &ProjectClasses::file(const QString &path)
{
    if (const auto known = m_files.find(path); known != m_files.end())
        return known->second;
    SourceCode code = SourceCode::read(path, SourceLanguage::typeScript);
    QList<DecoratedClass> classes = readClasses(code.tokens(), path.section('/', -1));
    for (DecoratedClass &each : classes) {
        for (Member &member : each.members)
            member.ownDecorator = ownColumnDecorator(member, code.tokens());
    }
    return m_files.emplace(path, File { std::move(code), std::move(classes) }).first->second;
}

const QList<DecoratedClass> &ProjectClasses::classesIn(const QString &path) { return file(path).classes; }

const DecoratedClass *ProjectClasses::baseOf(const DecoratedClass &child, QString &path)
{
    if (child.base.empty())
        return nullptr;
    const Import base = resolveImport(file(path).code.tokens(), child.base[0].text);
    if (base.module == u"typeorm")
        return nullptr;

    QStringList paths = m_filesByClassName.value(base.name);
    if (base.module.isEmpty() && paths.contains(path)) {
        paths = { path };
    } else if (paths.size() > 1) {
        // A module is named relative to the file, or through an alias such as "@/".
        static const QRegularExpression alias("^[^/]*/"), ending(R"(\.[mc]?[jt]s$)");
        QString module = QString(base.module).remove(ending);
        module = module.startsWith('.') ? QDir::cleanPath(path + "/../" + module) : '/' + module.remove(alias);
        paths.removeIf(
            [&](const QString &each) { return !each.contains(module + '.') && !each.contains(module + '/'); });
    }
    if (paths.size() == 1) {
        const QList<DecoratedClass> &classes = classesIn(paths.first());
        if (const auto found = std::ranges::find(classes, base.name, &DecoratedClass::name); found != classes.end()) {
            path = paths.first();
            return &*found;
        }
    }
    if (paths.isEmpty() && base.name == u"BaseEntity" && base.module.isEmpty())
        return nullptr;
    throw Unclear("the base class " + base.name, child.fileName);
}

DecoratedClass ProjectClasses::withInheritance(DecoratedClass entity, QString path)
{
    const auto next = [&](const DecoratedClass &child) -> const DecoratedClass * {
        try {
            return baseOf(child, path);
        } catch (const Unclear &reason) {
            entity.unclearBase = errorMessage(reason);
            return nullptr;
        }
    };
    int ancestors = 0;
    for (const DecoratedClass *base = next(entity); base && ++ancestors < mostAncestors; base = next(*base)) {
        QList<Member> inherited = base->members;
        inherited.removeIf([&entity](const Member &member) {
            return std::ranges::any_of(entity.members, [&member](const Member &own) {
                return own.name == member.name && std::ranges::any_of(own.decorators, [](const Decorator &decorator) {
                           return decorator.name.endsWith(u"Column") || decorator.name.endsWith(u"ToOne")
                               || decorator.name.endsWith(u"ToMany");
                       });
            });
        });
        entity.members = inherited + entity.members;
        for (const Decorator &decorator : base->decorators) {
            if (decorator.name != u"Entity")
                entity.decorators.append(decorator);
        }
    }
    return entity;
}

}
