#include "drift/check/typeorm/SupportedSetup.h"

#include "drift/check/source/ConfigOption.h"
#include "drift/check/source/SourceCode.h"
#include "drift/check/typeorm/Refusal.h"

#include <QDir>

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
        { u"Generated", "@Generated columns" },
        { u"ForeignKey", "standalone @ForeignKey decorators" },
        { u"Tree", "tree-entity metadata" },
        { u"TreeParent", "tree-entity metadata" },
        { u"TreeChildren", "tree-entity metadata" },
        { u"TreeLevelColumn", "tree-entity metadata" },
        { u"ViewEntity", "entity inheritance/views" },
        { u"ChildEntity", "entity inheritance/views" },
        { u"TableInheritance", "entity inheritance/views" },
    };
    if (decorator.options.has(u"asExpression") || decorator.options.has(u"generatedType"))
        return "computed/generated column expressions";
    if (const SourceTokens first = decorator.arguments.value(0);
        decorator.name == u"Column" && first.size() > 1 && first[1].is(u"=>"))
        return "embedded entities";
    return isComputed(decorator) ? "computed arguments of @" + decorator.name.toString()
                                 : features.value(decorator.name);
}

void checkDecorators(const Decorated &decorated)
{
    for (const Decorator &decorator : decorated.decorators) {
        if (const QString feature = unsupportedFeature(decorator); !feature.isEmpty())
            throw notModelled(feature, decorated.fileName);
    }
}

}

QString dataSourceSchema(const ORMProject &project)
{
    const QString path = QDir(project.root).filePath(project.configPath);
    if (!QFileInfo(path).isFile())
        return "public";
    const SourceCode code = SourceCode::read(path, SourceLanguage::typeScript);
    if (!configOption(code.tokens(), u"namingStrategy").empty())
        throw refusal("cannot safely model a custom namingStrategy yet." + driftIsDisabled);
    if (!configOption(code.tokens(), u"entityPrefix").empty())
        throw refusal("cannot safely model entityPrefix yet." + driftIsDisabled);

    const SourceTokens schema = configOption(code.tokens(), u"schema");
    if (project.databaseType != DatabaseType::postgresql || schema.empty())
        return "public";
    if (const auto name = stringValue(schema))
        return *name;
    throw refusal("cannot safely resolve a dynamic DataSource schema yet. Connection remains available, but Drift is "
                  "disabled to avoid cross-schema false positives.");
}

void checkSupported(const DecoratedClass &decorated)
{
    if (const Decorator *entity = decorated.decorator(u"Entity")) {
        if (entity->options.has(u"database"))
            throw refusal("does not yet model per-entity database routing safely in " + decorated.fileName + '.');
        const bool isShorthand
            = std::ranges::any_of(entity->options.positional, [](SourceTokens item) { return item[0].is(u"schema"); });
        if (isShorthand || (entity->options.has(u"schema") && !stringValue(entity->options[u"schema"])))
            throw refusal("cannot safely resolve a dynamic @Entity schema in " + decorated.fileName + '.');
    }
    checkDecorators(decorated);
    std::ranges::for_each(decorated.members, checkDecorators);
}

}
