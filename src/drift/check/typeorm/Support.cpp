#include "drift/check/typeorm/Support.h"

#include "drift/check/typeorm/Unclear.h"

#include <QHash>

namespace typeorm {

namespace {

/// A name, or a whole set of options, that only the running program knows.
bool isComputed(const Decorator &decorator)
{
    static const QStringList withOptions { "Entity",           "Column",
                                           "PrimaryColumn",    "PrimaryGeneratedColumn",
                                           "CreateDateColumn", "UpdateDateColumn",
                                           "DeleteDateColumn", "VersionColumn",
                                           "JoinColumn",       "JoinTable" };
    static const QStringList constructors { "String", "Number", "Boolean", "Date" };
    if (!withOptions.contains(decorator.name))
        return false;
    const SourceArguments &options = decorator.options;
    return (options.has(u"name") && !stringValue(options[u"name"]))
        || std::ranges::any_of(options.positional,
                               [](SourceTokens item) { return item[0].is(u"...") || item[0].is(u"name"); })
        || std::ranges::any_of(decorator.arguments, [](SourceTokens argument) {
               return !stringValue(argument) && !argument[0].isGroup('[')
                   && !constructors.contains(sourceText(argument));
           });
}

QString unsupportedFeature(const Decorator &decorator)
{
    static const QHash<QStringView, QString> features {
        { u"ForeignKey", "@ForeignKey" },
        { u"Tree", "@Tree" },
        { u"TreeParent", "@TreeParent" },
        { u"TreeLevelColumn", "@TreeLevelColumn" },
        { u"TableInheritance", "@TableInheritance" },
    };
    if (const SourceTokens first = decorator.arguments.value(0);
        decorator.name == u"Column" && first.size() > 1 && first[1].is(u"=>"))
        return "an embedded entity";
    return isComputed(decorator) ? "the arguments of @" + decorator.name.toString() : features.value(decorator.name);
}

/// Whether a function of this name is made in the file.
bool declares(SourceTokens file, QStringView name)
{
    for (; file.size() > 1; file = file.subspan(1)) {
        if ((file[0].is(u"function") || file[0].is(u"const")) && file[1].is(name))
            return true;
    }
    return false;
}

}

void checkSupported(const Decorated &decorated)
{
    for (const Decorator &decorator : decorated.decorators) {
        if (const QString feature = unsupportedFeature(decorator); !feature.isEmpty())
            throw Unclear(feature, decorated.fileName);
    }
}

QString ownColumnDecorator(const Member &member, SourceTokens file)
{
    static const QStringList known { "ManyToOne",  "OneToOne",      "OneToMany",      "ManyToMany",
                                     "JoinColumn", "VirtualColumn", "ObjectIdColumn", "ViewColumn",
                                     "RelationId", "TreeParent",    "TreeChildren",   "TreeLevelColumn" };
    QString found;
    for (const Decorator &decorator : member.decorators) {
        if (known.contains(decorator.name))
            return {};
        const QString module = resolveImport(file, decorator.name).module;
        const bool isOfProject = module.isEmpty() ? declares(file, decorator.name)
                                                  : module.startsWith('.') || module.startsWith(u"@/")
                || module.startsWith(u"~/") || module.startsWith(u"src/");
        if (module != u"typeorm" && (isOfProject || decorator.name.contains(u"Column")))
            found = decorator.name.toString();
    }
    return found;
}

}
