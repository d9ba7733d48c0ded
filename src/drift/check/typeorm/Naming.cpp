#include "drift/check/typeorm/Naming.h"

#include "drift/check/source/Identifiers.h"
#include "drift/check/typeorm/ProjectClasses.h"

namespace typeorm {

Naming Naming::of(ProjectClasses &classes, DatabaseType dialect)
{
    Naming naming;
    QSet<QStringView> found;
    for (const QString &path : classes.optionFiles()) {
        const auto option = [&](QStringView name) {
            const SourceTokens value = found.contains(name) ? SourceTokens() : classes.option(path, name);
            if (!value.empty())
                found.insert(name);
            return value;
        };
        const auto concede
            = [&naming, &path](const QString &rule) { naming.unknownRule = rule + " in " + path.section('/', -1); };
        if (const SourceTokens strategy = option(u"namingStrategy"); !strategy.empty()) {
            naming.isSnakeCase = startsWith(strategy, { u"new", u"SnakeNamingStrategy", u"(" });
            if (!naming.isSnakeCase)
                concede("the namingStrategy");
        }
        if (const SourceTokens prefix = option(u"entityPrefix"); !prefix.empty()) {
            naming.tablePrefix = stringValue(prefix).value_or("");
            if (!stringValue(prefix))
                concede("the entityPrefix");
        }
        if (const SourceTokens schema = option(u"schema"); dialect == DatabaseType::postgresql && !schema.empty()) {
            naming.schema = stringValue(schema).value_or(naming.schema);
            // In another file the word may mean anything.
            if (!stringValue(schema) && classes.isConfigured(path))
                concede("the schema");
        }
        for (const QStringView table : { u"migrationsTableName", u"metadataTableName" }) {
            if (const auto name = stringValue(option(table)))
                naming.internalTables << name->section('.', -1);
        }
    }
    return naming;
}

QString Naming::column(const QString &property) const { return isSnakeCase ? snakeCased(property) : property; }

QString Naming::joinColumn(const QString &words) const { return isSnakeCase ? snakeCased(words) : camelCased(words); }

}
